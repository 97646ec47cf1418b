// Signals that choose, count and hold.
#include "python/src/constructors/families.h"
#include "python/src/constructors/over_period.h"
#include "python/src/handles/indicator_operators.h"

namespace torvex::python {
namespace {

// Builds handles that choose between two sources, count bars since an event, or hold a last value.
// Where the argument has one fixed type, it is taken as that type and a core is put over it.
// `latch` and `unstable` accept an Indicator or a Signal, so they take a bare object, test its
// type, and return a Python reference instead of a typed handle.
AnySource if_else(Arguments& arguments) {
    auto condition = arguments.take<AnySignal>();
    auto then = arguments.take<AnySource>(), otherwise = arguments.take<AnySource>();
    // Two numbers are read as atoms, whatever the condition reads.
    if (root_of(then) == Root::constant && root_of(otherwise) == Root::constant)
        then = under<Atom>(std::move(then));
    // One rooted branch is enough: with the numbers 1 and 0, `then` arrives here over atoms and
    // `otherwise` still as a constant, the same shape as a chain beside a number.
    return over(make::if_else(), std::move(condition), std::move(then), std::move(otherwise));
}

AnySource bars_since(Arguments& arguments) { return over(make::bars_since(), arguments.take<AnySignal>()); }

Ref latch(Arguments& arguments) {
    PyObject* source = arguments.take_object();
    if (is_instance<AnySource>(source)) {
        // A copy, so the move below leaves the caller's handle as it was.
        AnySource held = *Shared<AnySource>(source);
        // A constant has a value on every bar, so there is no gap to hold over and it is returned
        // without a latch.
        if (root_of(held) == Root::constant) return to_python(held);
        return to_python(over(make::latch(), std::move(held)));
    }
    if (is_instance<AnySignal>(source))
        return to_python(over(make::signal_latch(), *Shared<AnySignal>(source)));
    raise(PyExc_TypeError, "latch() expects a torvex Indicator or Signal");
}

Ref unstable_of(Arguments& arguments) {
    PyObject* handle = arguments.take_object();
    if (!is_instance<AnySource>(handle) && !is_instance<AnySignal>(handle)) {
        raise(PyExc_TypeError, "unstable() expects a torvex Indicator or Signal");
    }
    // Calls the handle's own Python method, so function and method share one implementation. The
    // test above makes a wrong argument a TypeError with a clear text instead of a failed
    // attribute lookup.
    return call(attribute(handle, "unstable").get());
}

}  // namespace

Functions logic_functions() {
    return {
        function<"bars_since", "source", bars_since>(
            "How many bars ago a signal was last true; None until it has been."),
        function<"bars_since_high", "source, period", over_period<make::bars_since_high>>(
            "How many bars ago `source` had the highest of its last `period` values."),
        function<"bars_since_low", "source, period", over_period<make::bars_since_low>>(
            "How many bars ago `source` had the lowest of its last `period` values."),
        function<"if_else", "cond, then, otherwise", if_else>(
            "`then` on the bars where `cond` holds, else `otherwise`.\n\n"
            "Both advance on every bar, so the one that is not chosen stays warm. A number is `value(1.0)`. Beside a\n"
            "condition on a `pick()` one of the two has to read a `pick()` as well, even if two numbers are meant:\n\n"
            "    price = close(pick(\"BTC\"))\n"
            "    if_else(price > 100, price * 0 + 1, value(0.0))"),
        function<"latch", "source", latch>(
            "Holds the last value of an indicator or a signal over the bars without one.\n\n"
            "    torvex.latch(torvex.resample(4, torvex.ema(torvex.close(), 20)))"),
        function<"unstable", "arg", unstable_of>(
            "The same indicator or signal, declared stable as soon as it has a value."),
    };
}

}  // namespace torvex::python
