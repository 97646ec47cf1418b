// What chains start from: the fields of a bar, plain numbers, constants and the series of a snapshot.
#include "python/src/constructors/families.h"
#include "runtime/leaves/pick.h"

namespace torvex::python {
namespace {

// Builds the starting points of chains and so decides what a chain is fed: bars, plain numbers or
// snapshots, or nothing in the case of a constant. A field of a bar reads candles directly unless
// it is given a source of atoms. Such a source comes from `pick`, and `close(pick("BTC"))` thereby
// becomes a chain that is fed snapshots.
template <BarField field>
AnySource bar_field(Arguments& arguments) {
    OptionalAtoms atoms = take_atoms(arguments);
    // Without a source the chain is rooted at Candle, with no step through atoms in between.
    if (!atoms) return Chain<Candle, double>(CandleField(field));
    return over(make::field(field), std::move(*atoms));
}

// Chains with this root are fed floats, which is why compute_overlays refuses them as columns.
AnySource identity(Arguments&) { return Chain<double, double>(Identity<double>()); }
// The number converts straight into a handle and no root is chosen here. That is why if_else has
// to supply one when both of its branches are numbers.
AnySource value(Arguments& arguments) { return arguments.take<double>(); }
AnyStrSource value_str(Arguments& arguments) { return SharedText(arguments.take<std::string>()); }

// The stream that a pick names by its cadence or by its own name.
std::optional<StreamId> picked_stream(PyObject* frequency, PyObject* stream) {
    if (frequency != Py_None && stream != Py_None) {
        raise(
            PyExc_ValueError,
            "pick() takes `freq` or `stream`, not both; they select the same thing                  (`freq` for a bar "
            "cadence, `stream` for any other series id)");
    }
    // A cadence becomes a StreamId too, so `pick` need not know which of the two arguments named
    // the stream. An empty result means that neither did.
    if (frequency != Py_None) return StreamId(coerce_frequency(frequency));
    if (stream != Py_None) return coerce_stream(stream);
    return std::nullopt;
}

AtomSource pick(Arguments& arguments) {
    PyObject* symbol = arguments.take_object();
    PyObject* frequency = arguments.take_object();
    const std::optional<StreamId> stream = picked_stream(frequency, arguments.take_object());
    Selector selector;
    if (symbol != Py_None) {
        // Keys other than a str also go to coerce_selector, but not beside `freq` or `stream`,
        // whose value is written over the selector's stream below.
        if (stream && !is_text(symbol)) {
            raise(PyExc_TypeError, "when both `symbol` and `freq`/`stream` are given, `symbol` must be a str");
        }
        selector = coerce_selector(symbol);
    }
    // Written only if a stream was named: `pick("BTC", stream="1h")` sets both parts,
    // `pick("BTC")` leaves the stream as coerce_selector made it, and `pick()` matches with a
    // selector in which nothing is set.
    if (stream) selector.stream = stream;
    return {Chain<Snapshot, Atom>(Pick::matching(std::move(selector)))};
}

}  // namespace

Functions leaf_functions() {
    return {
        function<"open", "source=None", bar_field<BarField::open>>("Source: the bar's open price."),
        function<"high", "source=None", bar_field<BarField::high>>("Source: the bar's high price."),
        function<"low", "source=None", bar_field<BarField::low>>("Source: the bar's low price."),
        function<"close", "source=None", bar_field<BarField::close>>(
            "Source: the bar's close price. Pass `source=torvex.pick(key)` to read a\n"
            "specific asset's close out of a `Snapshot`."),
        function<"volume", "source=None", bar_field<BarField::volume>>("Source: the bar's volume."),
        function<"typical", "source=None", bar_field<BarField::typical>>(
            "Source: the bar's typical price, (high + low + close) / 3."),
        function<"median", "source=None", bar_field<BarField::median>>(
            "Source: the bar's median price, (high + low) / 2."),
        function<"identity", "", identity>(
            "Source: the stream of plain numbers itself.\n\n"
            "A chain that starts here is fed floats, or a one-dimensional series."),
        function<"value", "value", value>("Source: the same number on every bar."),
        function<"value_str", "s", value_str>("Source: the same text on every bar, to compare others with."),
        function<"pick", "symbol=None, freq=None, *, stream=None", pick>(
            "One series out of a `Snapshot`, as the `source=` of what reads bars.\n\n"
            "Names the asset by `symbol`, and where it has several series the one by its cadence `freq` or by its own\n"
            "name `stream`; otherwise prices are those of the finest cadence. Without arguments it takes the only series\n"
            "that has a price, and raises `ValueError` on a bar with several."),
    };
}

}  // namespace torvex::python
