#include "python/src/classes/market.h"

namespace torvex::python {
namespace {

Snapshot make(Arguments& arguments) {
    PyObject* mapping = arguments.take_object();
    return mapping == Py_None ? Snapshot() : extract_snapshot(mapping);
}

Selector tags(const Snapshot::Entry& entry) { return {entry.symbol, entry.stream}; }

const Atom* find(const Snapshot& snapshot, Arguments& arguments) {
    return snapshot.find(coerce_selector(arguments.take_object()));
}
void push(Snapshot& snapshot, Arguments& arguments) {
    PyObject* key = arguments.take_object();
    const Atom atom = arguments.take<Atom>();
    Selector selector = coerce_selector(key);
    snapshot.push(std::move(selector.symbol), std::move(selector.stream), atom);
}
std::vector<Selector> keys(const Snapshot& snapshot) {
    std::vector<Selector> keys;
    for (const auto& entry : snapshot.entries()) keys.push_back(tags(entry));
    return keys;
}
std::vector<Atom> values(const Snapshot& snapshot) {
    std::vector<Atom> values;
    for (const auto& entry : snapshot.entries()) values.push_back(entry.atom);
    return values;
}
std::vector<Ref> items(const Snapshot& snapshot) {
    std::vector<Ref> items;
    for (const auto& entry : snapshot.entries()) items.push_back(tuple_of(tags(entry), entry.atom));
    return items;
}
Ref reduce(const Snapshot& snapshot) { return rebuilt_by("_rebuild_snapshot", items(snapshot)); }
bool is_empty(const Snapshot& snapshot) { return snapshot.size() == 0; }
std::size_t size(const Snapshot& snapshot) { return snapshot.size(); }

const Atom* sole_atom(const Snapshot& snapshot) {
    const auto sole = snapshot.sole_entry();
    if (!sole) {
        raise(
            PyExc_ValueError,
            fill(
                "sole_atom: this snapshot carries {} priceable series, so there is no single one to unpack. "
                "Name the one you want, as in `snapshot[symbol]`, or take the first of `values()` if any entry will do "
                "(calendar reads, which only touch the shared timestamp).",
                sole.error()));
    }
    return *sole ? &(*sole)->atom : nullptr;
}

std::string write(const Snapshot& snapshot) {
    std::vector<std::string> shown;
    for (const Selector& key : keys(snapshot)) {
        const Ref object = to_python(key);
        shown.emplace_back(text_of(Ref::owned(PyObject_Repr(object.get())).get()));
    }
    return fill("Snapshot(keys=[{}])", joined(shown, ", "));
}

PyObject* get_item(PyObject* self, PyObject* key) {
    const Shared<Snapshot> snapshot(self);
    const Selector selector = coerce_selector(key);
    const Atom* atom = snapshot->find(selector);
    if (!atom) raise(PyExc_KeyError, selector.debug());
    return to_python(*atom).release();
}
int set_item(PyObject* self, PyObject* key, PyObject* value) {
    if (!value) raise(PyExc_NotImplementedError, "can't delete item");
    const Exclusive<Snapshot> snapshot(self);
    Atom atom = argument_as<Atom>(value, "atom");
    (*snapshot).assign(coerce_selector(key), std::move(atom));
    return 0;
}
int contains(PyObject* self, PyObject* key) {
    const Shared<Snapshot> snapshot(self);
    return snapshot->find(coerce_selector(key)) != nullptr;
}

}  // namespace

Atom extract_atom(PyObject* sample) {
    if (is_instance<Atom>(sample)) return *Shared<Atom>(sample);
    if (is_instance<Candle>(sample)) return {*Shared<Candle>(sample), {}, {}};
    raise(PyExc_TypeError,
          "this indicator consumes candles; pass a Candle. (For a value-series indicator, root it at "
          "identity() and pass a float.)");
}

Snapshot extract_snapshot(PyObject* sample) {
    if (is_instance<Snapshot>(sample)) return *Shared<Snapshot>(sample);
    if (!PyDict_Check(sample)) {
        raise(PyExc_TypeError,
              "this indicator consumes a Snapshot; pass a Snapshot or a dict[str, Atom|Candle]");
    }
    Snapshot snapshot;
    PyObject *key, *value;
    for (Py_ssize_t position = 0; PyDict_Next(sample, &position, &key, &value);) {
        Atom atom = extract_atom(value);
        Selector selector = coerce_selector(key);
        snapshot.push(std::move(selector.symbol), std::move(selector.stream), std::move(atom));
    }
    return snapshot;
}

// Not through the constructor, whose dict would collapse entries with the same tags.
Ref rebuild_snapshot(Arguments& arguments) {
    Snapshot snapshot;
    const Ref iterator = Ref::owned(PyObject_GetIter(arguments.take_object()));
    while (const Ref item = next_item(iterator)) {
        const Ref key = Ref::owned(PySequence_GetItem(item.get(), 0));
        const Atom atom = From<Atom>::convert(Ref::owned(PySequence_GetItem(item.get(), 1)).get());
        Selector selector = coerce_selector(key.get());
        snapshot.push(std::move(selector.symbol), std::move(selector.stream), atom);
    }
    return to_python(snapshot);
}

template <>
const ClassRow& class_row<Snapshot>() {
    static const ClassRow row = {
        .name = "Snapshot",
        .doc =
            "One bar of several assets: an ordered map from (symbol, stream) tags to atoms.\n\n"
            "A strategy or a cross-asset indicator is fed one `Snapshot` a bar, and `pick()` takes one asset out\n"
            "of it by `Selector`. Unlike a dict it keeps entries with the same tags: `push` adds one, while\n"
            "`snap[key] = atom` puts one in place of all that the key matches.\n\n"
            "A dict from symbols to candles or atoms serves as well. A frame with dates as its index becomes such bars like\n"
            "this:\n\n"
            "    def dated(bar):\n"
            "        candle = Candle(bar.open, bar.high, bar.low, bar.close, bar.volume)\n"
            "        return Atom(candle, time=int(bar.Index.timestamp() * 1000))\n\n"
            "    snapshots = [{\"BTC\": dated(bar)} for bar in bars.itertuples()]\n\n"
            "One of polars, in which many symbols stand one below the other, becomes them like this:\n\n"
            "    def dated(bar):\n"
            "        candle = Candle(bar[\"open\"], bar[\"high\"], bar[\"low\"], bar[\"close\"], bar[\"volume\"])\n"
            "        return Atom(candle, time=bar[\"date\"])\n\n"
            "    rows = rows.sort(\"date\").with_columns(polars.col(\"date\").dt.epoch(\"ms\"))\n"
            "    days = rows.partition_by(\"date\", maintain_order=True)\n"
            "    snapshots = [{bar[\"symbol\"]: dated(bar) for bar in day.iter_rows(named=True)} for day in days]",
        .constructor = constructor<"mapping=None", make>(),
        .methods = {method<"get", "key", find>("The atom of the first entry that matches, or None."),
                    method<"push", "key, atom", push>("Add an entry at the end."),
                    method<"find", "query", find>("The atom of the first entry that matches, or None."),
                    method<"keys", "", keys>("The `Selector` of each entry, in order."),
                    method<"values", "", values>("The `Atom` of each entry, in order."),
                    method<"items", "", items>("The (`Selector`, `Atom`) pairs, in order."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the snapshot."),
                    method<"is_empty", "", is_empty>("Whether there is no entry."),
                    method<"sole_atom", "", sole_atom>(
                        "The only atom with a candle, or None. Raises `ValueError` where there are several.")},
        .slots = {repr<write>(), length<size>(), iterator<keys>(), slot<get_item>(Py_mp_subscript),
                  slot<set_item>(Py_mp_ass_subscript), slot<contains>(Py_sq_contains)},
    };
    return row;
}

}  // namespace torvex::python
