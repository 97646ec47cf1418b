// The Python classes of indicator chains, and what their arguments have in common.
#pragma once

#include "carriers/carrier.h"
#include "classes/market.h"

namespace torvex::python {

template <>
const ClassRow& class_row<AnySource>();

// The other operand of an operator: an Indicator or a number.
AnySource coerce_operand(PyObject* value);

// One sample for a chain, as its root takes it.
template <class In>
In extract_sample(PyObject* sample);

// The readiness of a handle; a constant is ready from the start.
template <class Out, class... Constant>
Readiness readiness(const Carrier<Out, Constant...>& handle) {
    return std::visit(
        [](const auto& held) {
            if constexpr (requires { held->readiness(); }) {
                return held->readiness();
            } else {
                return Readiness{};
            }
        },
        handle);
}

// Steps a handle with a sample. An atom without a candle does not step a chain over candles, and gives nothing; a
// constant only checks the sample.
template <class Out, class... Constant>
Maybe<Out> update(Carrier<Out, Constant...>& handle, PyObject* sample) {
    return std::visit(
        [&]<class Held>(Held& held) -> Maybe<Out> {
            if constexpr (std::is_same_v<Held, Out>) {
                extract_atom(sample);
                return held;
            } else if constexpr (std::is_same_v<typename Held::Input, Candle>) {
                const Atom atom = extract_atom(sample);
                return atom.candle ? held->update(*atom.candle) : Maybe<Out>();
            } else {
                return held->update(extract_sample<typename Held::Input>(sample));
            }
        },
        handle);
}

template <class Out, class... Constant>
Maybe<Out> value(const Carrier<Out, Constant...>& handle) {
    return std::visit(
        []<class Held>(const Held& held) -> Maybe<Out> {
            if constexpr (std::is_same_v<Held, Out>) {
                return held;
            } else {
                return held->value();
            }
        },
        handle);
}

template <class Out, class... Constant>
void reset(Carrier<Out, Constant...>& handle) {
    std::visit(
        [](auto& held) {
            if constexpr (requires { held->reset(); }) held->reset();
        },
        handle);
}

// The hash of an object that is compared by identity: its address.
template <class T>
Py_hash_t identity_hash(PyObject* self) {
    const Shared<T> handle(self);
    return static_cast<Py_hash_t>(reinterpret_cast<std::uintptr_t>(&*handle));
}

}  // namespace torvex::python
