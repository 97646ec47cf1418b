// The Python classes of indicator chains, and what they have in common.
#pragma once

#include "python/src/carriers/carrier.h"
#include "python/src/classes/market.h"
#include "runtime/component.h"

namespace torvex::python {

struct AnyMulti {
    LineNames names;
    Carrier<Lines> chain;
};

// One multi whose lines are read as indicators of their own.
struct AnySharedMulti {
    template <class In>
    using Cell = std::shared_ptr<SharedCell<In>>;

    LineNames names;
    std::variant<Cell<Candle>, Cell<Atom>, Cell<double>, Cell<Snapshot>> cell;
};

// A source of atoms with its latest sample, which lends the atom that is its value.
struct AtomSource {
    AnyAtomSource chain;
    std::variant<std::monostate, Atom, Snapshot> sample = {};
};

template <>
const ClassRow& class_row<AtomSource>();
template <>
const ClassRow& class_row<AnySource>();
template <>
const ClassRow& class_row<AnySignal>();
template <>
const ClassRow& class_row<AnyStrSource>();
template <>
const ClassRow& class_row<AnyMulti>();
template <>
const ClassRow& class_row<AnySharedMulti>();

// Handles that may hold constants take the chains that are none.
template <>
struct To<Carrier<double>> {
    static std::string type() { return class_row<AnySource>().name; }
    static Ref convert(const Carrier<double>& chain);
};
template <>
struct To<Carrier<SharedText>> {
    static std::string type() { return class_row<AnyStrSource>().name; }
    static Ref convert(const Carrier<SharedText>& chain);
};

// The truth of a handle, as any object without a length has it. Python asks for it where an author meant the values.
int is_handle_true(PyObject* handle);

// The other operand of an operator: an Indicator or a number.
AnySource coerce_operand(PyObject* value);

// One sample for a chain, as its root takes it.
template <class In>
In extract_sample(PyObject* sample);
template <>
Atom extract_sample<Atom>(PyObject* sample);
template <>
double extract_sample<double>(PyObject* sample);
template <>
Snapshot extract_sample<Snapshot>(PyObject* sample);

// --- stepping and reading ---------------------------------------------------------------------------------

// Steps a handle with a sample. An atom without a candle does not step a chain over candles, and gives nothing;
// a constant only checks the sample.
template <class Out, class... Constant>
Maybe<Out> step(Carrier<Out, Constant...>& handle, PyObject* sample) {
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
Maybe<Out> current(const Carrier<Out, Constant...>& handle) {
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

template <class... Carried>
const Carrier<Carried...>& chain_of(const Carrier<Carried...>& handle) {
    return handle;
}
inline const Carrier<Lines>& chain_of(const AnyMulti& handle) { return handle.chain; }
inline const AnyAtomSource& chain_of(const AtomSource& handle) { return handle.chain; }

// A constant is ready from the start.
template <class Handle>
Readiness readiness(const Handle& handle) {
    return std::visit(
        [](const auto& held) {
            if constexpr (requires { held->readiness(); }) {
                return held->readiness();
            } else {
                return Readiness{};
            }
        },
        chain_of(handle));
}
template <class Handle>
std::uint64_t warm_up_bars(const Handle& handle) {
    return readiness(handle).warm_up_bars;
}
template <class Handle>
std::uint64_t unstable_bars(const Handle& handle) {
    return readiness(handle).unstable_bars;
}
template <class Handle>
std::uint64_t stable_bars(const Handle& handle) {
    return readiness(handle).stable_bars();
}
template <class Handle>
void reset(Handle& handle) {
    std::visit(
        [](const auto& held) {
            if constexpr (requires { held->reset(); }) held->reset();
        },
        chain_of(handle));
    if constexpr (requires { handle.chain; }) {
        handle.chain.fed_until.clear();
    } else {
        handle.fed_until.clear();
    }
}

// The methods that every handle with a chain has, after its own.
template <class Handle>
std::vector<Callable> handle_methods(std::vector<Callable> own) {
    own.insert(
        own.end(),
        {method<"warm_up_bars", "", warm_up_bars<Handle>>("How many samples it takes until the first value."),
         method<"unstable_bars", "", unstable_bars<Handle>>(
             "How many more it takes until the start no longer shows."),
         method<"stable_bars", "", stable_bars<Handle>>("`warm_up_bars()` and `unstable_bars()` together."),
         method<"reset", "", reset<Handle>>("Back to the state before the first sample.")});
    return own;
}

}  // namespace torvex::python
