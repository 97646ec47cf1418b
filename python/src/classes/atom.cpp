#include "python/src/classes/market.h"
#include "python/src/toolkit/hash.h"

namespace torvex::python {
namespace {

std::optional<std::int64_t> take_time(Arguments& arguments) {
    try {
        return arguments.take<std::optional<std::int64_t>>();
    } catch (const PythonError&) {
        add_note(
            "a time is a whole number of milliseconds since 1970: `int(pandas.Timestamp(stamp).timestamp() * 1000)`");
        throw;
    }
}

Atom make(Arguments& arguments) {
    Atom atom;
    atom.candle = arguments.take<std::optional<Candle>>();
    atom.overlays = arguments.take<std::optional<OverlayInfo>>();
    if (const auto time = take_time(arguments)) atom.time = Timestamp{*time};
    if (!atom.candle && !atom.overlays) {
        raise(PyExc_ValueError,
              "an Atom needs a candle, overlay values, or both — one with neither carries no data");
    }
    return atom;
}

std::optional<Candle> candle(const Atom& atom) { return atom.candle; }
std::optional<OverlayInfo> overlays(const Atom& atom) { return atom.overlays; }
std::optional<std::int64_t> time(const Atom& atom) {
    return atom.time ? std::optional(atom.time->milliseconds) : std::nullopt;
}
bool is_priceable(const Atom& atom) { return atom.is_priceable(); }

std::string write(const Atom& atom) {
    std::string text = fill("Atom(candle={}", atom.candle ? fill("Some({})", debug(*atom.candle)) : "None");
    if (atom.overlays) text += fill(", overlays={}", debug(*atom.overlays));
    if (atom.time) text += fill(", time={}", atom.time->milliseconds);
    return text + ")";
}
Ref reduce(const Atom& atom) { return rebuilt_by_class<Atom>(atom.candle, atom.overlays, time(atom)); }

Py_hash_t hash(PyObject* self) {
    const Shared<Atom> atom(self);
    Hasher hasher;
    hasher.add(std::uint64_t{atom->time.has_value()});
    if (atom->time) hasher.add(static_cast<std::uint64_t>(atom->time->milliseconds));
    return hasher.finish();
}

}  // namespace

template <>
const ClassRow& class_row<Atom>() {
    static const ClassRow row = {
        .name = "Atom",
        .doc =
            "One bar of one series, as indicators are fed it.\n\n"
            "A `Candle`, and optionally overlay values keyed by a shared `Schema` and the time at which the bar\n"
            "opened, in milliseconds since the epoch. Every candle-rooted indicator's `update()` takes a bare\n"
            "`Candle` or an `Atom`.\n\n"
            "    Atom(candle, time=int(pandas.Timestamp(\"2024-01-31\").timestamp() * 1000))\n\n"
            "That is right for all dates, where the `timestamp()` of a plain `datetime` reads it in the zone of the machine.\n"
            "In polars, `polars.col(\"date\").dt.epoch(\"ms\")` makes such times of a column.",
        .constructor = constructor<"candle=None, overlays=None, time=None", make>(),
        .methods = {method<"__reduce__", "", reduce>("How pickle rebuilds the atom.")},
        .properties = {property<candle>("candle", "The bar's `Candle`, or None for a series that is no price."),
                       property<overlays>("overlays", "The bar's `OverlayInfo`, or None."),
                       property<time>("time", "When the bar opened, in epoch milliseconds, or None."),
                       property<is_priceable>("is_priceable", "Whether the atom has a candle.")},
        // By time alone; an atom without one stands before all others.
        .slots = {repr<write>(), comparison<&Atom::time>(), slot<hash>(Py_tp_hash)},
    };
    return row;
}

}  // namespace torvex::python
