// The methods and operators of the class Indicator that build new handles over copies of old ones.
#pragma once

#include "indicators/change.h"
#include "indicators/crossing.h"
#include "indicators/cumulative.h"
#include "indicators/extremes.h"
#include "indicators/log_exp.h"
#include "indicators/lookback.h"
#include "indicators/ops/arithmetic.h"
#include "indicators/ops/comparisons.h"
#include "indicators/ops/functions.h"
#include "python/src/handles/handles.h"
#include "runtime/unstable.h"

namespace torvex::python {

// --- two operands -----------------------------------------------------------------------------------------

template <class Op>
AnySource combine(const AnySource& self, Arguments& arguments) {
    return over_handles(Op{}, self, coerce_operand(arguments.take_object()));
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
template <class Op>
AnySignal compare(const AnySource& self, Arguments& arguments) {
    Comparands right(arguments);
    return over_handles(Op(right.tolerance), self, std::move(right.other));
}
inline AnySignal crosses_above(const AnySource& self, Arguments& arguments) {
    Comparands right(arguments);
    return over_handles(CrossesAbove{right.tolerance}, self, std::move(right.other));
}
inline AnySignal crosses_below(const AnySource& self, Arguments& arguments) {
    Comparands right(arguments);
    return over_handles(CrossesAbove{right.tolerance}, std::move(right.other), self);
}
template <class Op>
AnySignal compare_with_level(const AnySource& self, Arguments& arguments) {
    return over_handles(Op(), self, AnySource(arguments.take<double>()));
}

inline AnySource clamp(const AnySource& self, Arguments& arguments) {
    AnySource raised = over_handles(MaxOp{}, self, coerce_operand(arguments.take_object()));
    return over_handles(MinOp{}, std::move(raised), coerce_operand(arguments.take_object()));
}

// --- one operand ------------------------------------------------------------------------------------------

template <class Core>
auto transform(const AnySource& self) {
    return over_handles(Core{}, self);
}
template <class Core>
AnySource look_back(const AnySource& self, Arguments& arguments) {
    const auto period = arguments.take<std::uint64_t>();
    if (period == 0) raise(PyExc_ValueError, "lookback period must be greater than zero");
    return over_handles(Core(period), self);
}
template <class Core>
AnySource roll(const AnySource& self, Arguments& arguments) {
    const auto period = arguments.take<std::uint64_t>();
    if (period == 0) raise(PyExc_ValueError, "period must be greater than 0");
    return over_handles(Core(period), self);
}

// The base of a logarithm or a power, or an error that begins with the name of the function.
double take_base(Arguments& arguments, std::string_view function);

inline AnySource log_of(const AnySource& self, Arguments& arguments) {
    return over_handles(Log(take_base(arguments, "log")), self);
}
inline AnySource exp_of(const AnySource& self, Arguments& arguments) {
    return over_handles(Exp(take_base(arguments, "exp")), self);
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
template <class Op>
PyObject* combine_operands(PyObject* left, PyObject* right) {
    AnySource first = coerce_operand(left);
    return to_python(over_handles(Op{}, std::move(first), coerce_operand(right))).release();
}
inline PyObject* power(PyObject* left, PyObject* right, PyObject* modulo) {
    if (modulo != Py_None) raise(PyExc_ValueError, "three-argument pow() is not supported on an Indicator");
    return combine_operands<PowOp>(left, right);
}
inline PyObject* absolute(PyObject* self) {
    return to_python(transform<Abs>(*Shared<AnySource>(self))).release();
}

// Handles are equal only to themselves, so that they can be kept in sets; the ordering operators build signals.
inline PyObject* compare_operands(PyObject* self, PyObject* other, int operation) {
    if (operation == Py_EQ || operation == Py_NE) return Ref::to(Py_NotImplemented).release();
    const Shared<AnySource> left(self);
    AnySource right = coerce_operand(other);
    const auto built = [&](auto op) { return to_python(over_handles(op, *left, std::move(right))).release(); };
    switch (operation) {
        case Py_LT:
            return built(LtOp());
        case Py_LE:
            return built(LeOp());
        case Py_GT:
            return built(GtOp());
        default:
            return built(GeOp());
    }
}

}  // namespace torvex::python
