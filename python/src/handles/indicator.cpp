/*
 * Defines the Python class for chains that yield one real number a bar. Its methods fall into two
 * groups: those that step or read the handle itself, and those that leave it alone and return a
 * new handle built over it. The first group works on the chain inside the handle, so update(),
 * feed() and reset() share one state. The second group comes from the operator templates, which
 * turn the other operand into a source before they build. Named methods and Python operators use
 * the same makers, but only the named comparisons accept an epsilon.
 */
#include "python/src/handles/feed.h"
#include "python/src/handles/indicator_operators.h"

namespace torvex::python {
namespace {

// Steps the handle in place, so passing the same sample twice counts as two bars. If the chain
// starts from candles and the atom has none, nothing steps: the result is None, while value()
// still gives what it gave before. A handle that holds a constant checks the sample and returns
// its number.
MaybeReal update(AnySource& self, Arguments& arguments) { return step(self, arguments.take_object()); }
// Needs a mutable handle because it moves on the chain that update() steps. reset() therefore has
// to clear the chain's `fed_until` as well as its state.
Ref run(AnySource& self, Arguments& arguments) { return feed(self, arguments.take_object()); }
MaybeReal value(const AnySource& self) { return current(self); }
// Asks for a value now instead of counting samples against warm_up_bars(). A constant is thus
// ready before it has seen any sample.
bool is_ready(const AnySource& self) { return current(self).has_value(); }

std::string write(const AnySource& self) {
    // Reads without stepping, so that printing a handle, as a debugger or notebook does, never
    // advances it.
    const MaybeReal value = current(self);
    // Tests whether there is a value, not whether it differs from zero: a current value of 0.0 is
    // written as a number, not as None.
    return fill("Indicator(value={})", value ? plain(*value) : "None");
}

// What the documentation of every comparison ends with.
const std::string& within_epsilon() {
    // Built on the first call and kept, since every comparison in the table below appends it. The
    // numbers come from a default Tolerance, so the documentation follows if those defaults
    // change. The leading blank line separates it from the sentence it is added to.
    static const std::string text = fill(
        "\n\nTwo values are equal if they differ by no more than `epsilon`. By default that is {}, or {} of the\n"
        "larger one where this is more, so that rounding decides nothing.",
        torvex::debug(Tolerance().abs), torvex::debug(Tolerance().rel));
    return text;
}

// numpy leaves a binary operator to the right operand if that one has the higher priority; an
// array has 0.0 and a numpy scalar far less, so 1.0 is enough. Python then calls our slot with the
// numpy number still on the left, which combine_operands allows by coercing both sides.
double numpy_priority(const AnySource&) { return 1.0; }

// Fills the subscript slot only to attach the advice. Python would refuse `x[1]` without it too,
// but with no hint at `lag(1)`.
PyObject* get_item(PyObject*, PyObject*) {
    raise_with_notes(PyExc_TypeError, "'torvex.Indicator' object is not subscriptable",
                     {"`lag(1)` is the value one bar back"});
}

// Has to agree with compare_operands, which declines == and != so that Python falls back to
// identity. Python makes a class unhashable if it defines comparison without a hash, so the two
// slots belong together.
Py_hash_t hash(PyObject* self) {
    const Shared<AnySource> handle(self);
    // The address stays the same while the handle is stepped, so a handle keeps its place in a set
    // or dict; a hash of the current value would not. An object that can hold a double is aligned,
    // so its address is never -1, which Python reserves for a failed hash.
    return static_cast<Py_hash_t>(reinterpret_cast<std::uintptr_t>(&*handle));
}

}  // namespace

template <>
const ClassRow& class_row<AnySource>() {
    // The two kinds of operator slot get their operands differently. For `2 - x` Python calls the
    // subtract slot with 2 on the left, so either side may be the number. For `2 < x` it swaps the
    // comparison to `x > 2`, so compare_operands can rely on its first argument being the handle.
    // The row is built once, on the first call, and other code such as coerce_operand reads its
    // name and advice from here.
    static const ClassRow row = {
        .name = "Indicator",
        .doc =
            "A streaming indicator with real values.\n\n"
            "Feed it one sample a bar with `update()`, or a whole series with `feed()`. A sample is a `Candle` or an\n"
            "`Atom`, a number where the chain starts at `identity()`, and a `Snapshot` or dict where it reads a\n"
            "`pick()`.\n\n"
            "Indicators combine with each other and with numbers into new ones, and are never changed by what is built\n"
            "from them: `(close() - sma(close(), 20)) / stddev(close(), 20) > 2`.\n\n"
            "A handle remembers what it was fed: `update()` and `feed()` go on where the last call ended, also when\n"
            "the cell of a notebook runs again. `reset()` starts anew. Each thread needs handles of its own. Nothing of it\n"
            "is saved: after a restart of the program, feed it the past again before the next bar.\n\n"
            "`==` asks whether two handles are the same object, so that they can be kept in sets and dicts; `eq()`\n"
            "compares their values.",
        .methods = handle_methods<AnySource>({
            method<"update", "sample", update>(
                "Step by one sample; returns its value, or None while there is none."),
            method<"feed", "data", run>(
                "Step through a whole series; returns one value a row, in the library that the input came from." +
                what_it_takes),
            method<"value", "", value>("The current value, or None."),
            method<"is_ready", "", is_ready>("Whether there is a value."),
            method<"gt", "other, epsilon=None", compare<make::gt>>("Whether this is above `other`." +
                                                                   within_epsilon()),
            method<"lt", "other, epsilon=None", compare<make::lt>>("Whether this is below `other`." +
                                                                   within_epsilon()),
            method<"ge", "other, epsilon=None", compare<make::ge>>(
                "Whether this is above `other` or equal to it." + within_epsilon()),
            method<"le", "other, epsilon=None", compare<make::le>>(
                "Whether this is below `other` or equal to it." + within_epsilon()),
            method<"eq", "other, epsilon=None", compare<make::eq>>("Whether the two are equal." +
                                                                   within_epsilon()),
            method<"ne", "other, epsilon=None", compare<make::ne>>("Whether the two differ." +
                                                                   within_epsilon()),
            method<"above", "level", compare_with_level<make::gt>>(
                "Whether this is above a number: `gt(level)`."),
            method<"below", "level", compare_with_level<make::lt>>(
                "Whether this is below a number: `lt(level)`."),
            method<"changed", "", changed>("Whether the value differs from that of the bar before."),
            method<"crosses_above", "other, epsilon=None", compare<make::crosses_above>>(
                "The bar on which this rises above `other`." + within_epsilon()),
            method<"crosses_below", "other, epsilon=None", compare<make::crosses_below>>(
                "The bar on which this falls below `other`." + within_epsilon()),
            method<"add", "other", combine<make::add>>("This plus `other`."),
            method<"sub", "other", combine<make::sub>>("This minus `other`."),
            method<"mul", "other", combine<make::mul>>("This times `other`."),
            method<"div", "other", combine<make::div>>("This divided by `other`; no value where that is 0."),
            method<"pow", "other", combine<make::pow>>(
                "This to the power of `other`; no value where that is not finite."),
            method<"max", "other", combine<make::max>>("The larger of the two."),
            method<"min", "other", combine<make::min>>("The smaller of the two."),
            method<"clamp", "lower, upper", clamp>("This, held between two bounds."),
            method<"abs", "", transform<make::abs>>("The absolute value."),
            method<"sign", "", transform<make::sign>>("1 above zero, -1 below, 0 at zero."),
            method<"sqrt", "", transform<make::sqrt>>("The square root; no value below zero."),
            method<"tanh", "", transform<make::tanh>>("The hyperbolic tangent."),
            method<"sigmoid", "", transform<make::sigmoid>>("1 / (1 + e**-x)."),
            method<"cum_sum", "", transform<make::cum_sum>>("The sum of all values since the first."),
            method<"cum_max", "", transform<make::cum_max>>("The largest value since the first."),
            method<"cum_min", "", transform<make::cum_min>>("The smallest value since the first."),
            method<"lag", "period=1", look_back<make::lag>>("The value `period` bars back."),
            method<"diff", "period=1", look_back<make::diff>>("The change over `period` bars."),
            method<"ratio", "period=1", look_back<make::ratio>>(
                "The value divided by that of `period` bars back."),
            method<"roc", "period=1", look_back<make::roc>>(
                "The change over `period` bars in percent: 5 for 5 %, unlike `ratio`, which is 1.05 then."),
            method<"rolling_max", "period", roll<make::rolling_max>>(
                "The largest of the last `period` values."),
            method<"rolling_min", "period", roll<make::rolling_min>>(
                "The smallest of the last `period` values."),
            method<"log", "base=...", log_of>(
                "The logarithm, natural unless a base is given; no value at or below zero."),
            method<"exp", "base=...", exp_of>("`base` to the power of this; e unless a base is given."),
            method<"unstable", "", unstable>("The same values, declared stable as soon as there are any."),
        }),
        .properties =
            {property<numpy_priority>(
                 "__array_priority__",
                 "Leaves operators to this class where a number of numpy stands on the left."),
             absent("shift", "`lag(1)` is the value one bar back"),
             absent("mean", "`sma(source, 20)` is the mean of 20 values"),
             absent("std", "`stddev(source, 20)` is the deviation of 20 values"),
             absent("sma", "`sma(source, 20)` is its average"),
             absent("ema", "`ema(source, 20)` is its average"),
             absent("pct_change", "`roc(1)` is the change over one bar in percent"),
             absent("rolling",
                    "`sma(source, 20)`, `stddev(source, 20)` and `source.rolling_max(20)` look at a window")},
        .slots = {repr<write>(), slot<get_item>(Py_mp_subscript), slot<hash>(Py_tp_hash),
                  slot<compare_operands>(Py_tp_richcompare), slot<combine_operands<make::add>>(Py_nb_add),
                  slot<combine_operands<make::sub>>(Py_nb_subtract),
                  slot<combine_operands<make::mul>>(Py_nb_multiply),
                  slot<combine_operands<make::div>>(Py_nb_true_divide), slot<power>(Py_nb_power),
                  slot<absolute>(Py_nb_absolute), slot<is_handle_true>(Py_nb_bool)},
        .advice =
            "an indicator is made by a call, with its source first and the data last: `sma(close(), 20).feed(bars)`; a "
            "constant is `value(0.5)`",
    };
    return row;
}

}  // namespace torvex::python
