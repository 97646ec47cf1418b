// The methods and operators of the class Indicator that build new handles over copies of old ones.
#pragma once

#include "indicators/parameters.h"
#include "indicators/recipes.h"
#include "python/src/handles/handles.h"
#include "runtime/unstable.h"

namespace torvex::python {

// --- two operands -----------------------------------------------------------------------------------------

template <make::OfPair maker>
AnySource combine(const AnySource& self, Arguments& arguments) {
    return over(maker(), self, coerce_operand(arguments.take_object()));
}

// The epsilon is looked at before the other operand.
struct Comparands {
    explicit Comparands(Arguments& arguments)
        : object(arguments.take_object()),
          tolerance(Tolerance::of(arguments.take<std::optional<double>>())),
          other(coerce_operand(object)) {}

    PyObject* object;
    Tolerance tolerance;
    AnySource other;
};
template <make::Comparing maker>
AnySignal compare(const AnySource& self, Arguments& arguments) {
    Comparands right(arguments);
    return over(maker(right.tolerance), self, std::move(right.other));
}
template <make::Comparing maker>
AnySignal compare_with_level(const AnySource& self, Arguments& arguments) {
    return over(maker({}), self, AnySource(arguments.take<double>()));
}

inline AnySource clamp(const AnySource& self, Arguments& arguments) {
    AnySource lower = coerce_operand(arguments.take_object());
    return torvex::clamp(self, std::move(lower), coerce_operand(arguments.take_object()));
}

// --- one operand ------------------------------------------------------------------------------------------

template <make::OfSeries maker>
AnySource transform(const AnySource& self) {
    return over(maker(), self);
}
inline AnySignal changed(const AnySource& self) { return over(make::changed(), self); }
template <make::OfPeriod maker>
AnySource look_back(const AnySource& self, Arguments& arguments) {
    const auto period = arguments.take<std::uint64_t>();
    if (period == 0) raise(PyExc_ValueError, "lookback period must be greater than zero");
    return over(maker(period), self);
}
template <make::OfPeriod maker>
AnySource roll(const AnySource& self, Arguments& arguments) {
    const auto period = arguments.take<std::uint64_t>();
    if (period == 0) raise(PyExc_ValueError, "period must be greater than 0");
    return over(maker(period), self);
}

// The base of a logarithm or a power, or an error that begins with the name of the function.
double take_base(Arguments& arguments, std::string_view function);

inline AnySource log_of(const AnySource& self, Arguments& arguments) {
    return over(make::log(take_base(arguments, "log")), self);
}
inline AnySource exp_of(const AnySource& self, Arguments& arguments) {
    return over(make::exp(take_base(arguments, "exp")), self);
}

template <class Out, class... Constant>
Carrier<Out> declared_stable(const Carrier<Out, Constant...>& handle) {
    return with_chain(handle, []<class In>(Chain<In, Out> chain) -> Carrier<Out> {
        if (chain->shape().depth == 1) chain->reset();  // a bare leaf starts afresh in every new handle
        return Chain<In, Out>(Unstable<In, Out>(std::move(chain)));
    });
}
inline AnySource unstable(const AnySource& self) { return declared_stable(self); }

// --- the interpreter's operators --------------------------------------------------------------------------

// Either side may be the number.
template <make::OfPair maker>
PyObject* combine_operands(PyObject* left, PyObject* right) {
    AnySource first = coerce_operand(left);
    return to_python(over(maker(), std::move(first), coerce_operand(right))).release();
}
inline PyObject* power(PyObject* left, PyObject* right, PyObject* modulo) {
    if (modulo != Py_None) raise(PyExc_ValueError, "three-argument pow() is not supported on an Indicator");
    return combine_operands<make::pow>(left, right);
}
inline PyObject* absolute(PyObject* self) {
    return to_python(transform<make::abs>(*Shared<AnySource>(self))).release();
}

// Handles are equal only to themselves, so that they can be kept in sets; the ordering operators build signals.
inline PyObject* compare_operands(PyObject* self, PyObject* other, int operation) {
    if (operation == Py_EQ || operation == Py_NE) return Ref::to(Py_NotImplemented).release();
    const Shared<AnySource> left(self);
    AnySource right = coerce_operand(other);
    const auto built = [&](make::Comparing maker) {
        return to_python(over(maker({}), *left, std::move(right))).release();
    };
    switch (operation) {
        case Py_LT:
            return built(make::lt);
        case Py_LE:
            return built(make::le);
        case Py_GT:
            return built(make::gt);
        default:
            return built(make::ge);
    }
}

}  // namespace torvex::python
