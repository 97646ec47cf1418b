/*
 * Binds streaming conditions to a Python class: small free functions adapt the signal operations,
 * and the class row at the end joins them to method names, operators and help text. Data comes in
 * through update, one sample at a time, or through run, a whole series. Combining two signals or
 * turning one over goes through over(), which takes a maker and the operands and gives a new
 * signal. Methods and operators are instantiated from the same makers, so `a & b` and `a.and_(b)`
 * build the same condition.
 */
#include "indicators/makers.h"
#include "python/src/handles/feed.h"
#include "python/src/handles/indicator_operators.h"
#include "runtime/signal_box.h"

namespace torvex::python {
namespace {

// Whatever reaches Python from a signal reads false where the signal has no value.
bool update(AnySignal& self, Arguments& arguments) {
    return step(self, arguments.take_object()).value_or(false);
}
Ref run(AnySignal& self, Arguments& arguments) { return feed(self, arguments.take_object()); }
bool is_true(const AnySignal& self) { return current(self).value_or(false); }

// The maker is a template parameter, so each one yields a plain function without state, which the
// class row can name as a constant.
template <make::Connecting maker>
AnySignal connect(const AnySignal& self, Arguments& arguments) {
    return over(maker(), self, arguments.take<AnySignal>());
}
template <make::OfSignal maker>
AnySignal transform_signal(const AnySignal& self) {
    return over(maker(), self);
}
AnySignal boxed(const AnySignal& signal) {
    // with_chain calls the lambda with the concrete input type In, which SignalBox needs to know.
    // The chain is a parameter by value, so the move into the box empties that parameter alone.
    // The result is wrapped as a chain from In to bool again and so converts back to AnySignal.
    return with_chain(signal, []<class In>(Chain<In, bool> chain) -> AnySignal {
        return Chain<In, bool>(SignalBox<In>(std::move(chain)));
    });
}
// The box goes on first and the declaration second, so that it is the boxed chain that is declared
// stable.
AnySignal unstable_signal(const AnySignal& self) { return declared_stable(boxed(self)); }

template <make::Connecting maker>
PyObject* connect_operands(PyObject* left, PyObject* right) {
    // Python calls a binary slot when either operand has this type, so the signal may stand on the
    // right and both sides need the test. NotImplemented lets Python ask the other operand's type
    // and raise its own TypeError if that declines as well.
    if (!is_instance<AnySignal>(left) || !is_instance<AnySignal>(right))
        return Ref::to(Py_NotImplemented).release();
    // release() hands the new reference to the interpreter, which owns what a slot returns.
    return to_python(over(maker(), *Shared<AnySignal>(left), *Shared<AnySignal>(right))).release();
}
// No type test is needed: Python calls a unary slot with an instance of the type that holds it.
PyObject* invert(PyObject* self) { return to_python(over(make::not_(), *Shared<AnySignal>(self))).release(); }

std::string write(const AnySignal& self) { return fill("Signal(value={})", is_true(self) ? "true" : "false"); }

}  // namespace

template <>
const ClassRow& class_row<AnySignal>() {
    // Built on the first call and kept until the program ends, so the reference that is returned
    // stays valid.
    static const ClassRow row = {
        .name = "Signal",
        .doc =
            "A streaming condition.\n\n"
            "Comparisons of indicators give signals, and `&`, `|`, `^` and `~` combine them. A signal reads False while\n"
            "it has no value. In an `if` a handle is always true: ask `is_true()`.\n\n"
            "Like an indicator it remembers what it was fed; `reset()` starts anew.",
        .methods = handle_methods<AnySignal>({
            method<"update", "sample", update>("Step by one sample; returns whether the condition holds."),
            method<"feed", "data", run>(
                "Step through a whole series; returns one bool a row, in the library that the input came from." +
                what_it_takes),
            method<"is_true", "", is_true>("Whether the condition holds now."),
            method<"and_", "other", connect<make::and_>>("Whether both hold."),
            method<"or_", "other", connect<make::or_>>("Whether at least one holds."),
            method<"xor_", "other", connect<make::xor_>>("Whether exactly one holds."),
            method<"not_", "", transform_signal<make::not_>>("Whether this does not hold."),
            method<"changed", "", transform_signal<make::signal_changed>>(
                "The bar on which the condition begins or ends to hold."),
            method<"unstable", "", unstable_signal>(
                "The same values, declared stable as soon as there are any."),
        }),
        .slots = {repr<write>(), slot<connect_operands<make::and_>>(Py_nb_and),
                  slot<connect_operands<make::or_>>(Py_nb_or), slot<connect_operands<make::xor_>>(Py_nb_xor),
                  slot<invert>(Py_nb_invert), slot<is_handle_true>(Py_nb_bool)},
        .advice =
            "a signal is a comparison of indicators, such as `close() > sma(close(), 20)`; "
            "whether two are equal is `hour().eq(9)`",
    };
    return row;
}

}  // namespace torvex::python
