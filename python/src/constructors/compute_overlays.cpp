// compute_overlays(): indicators as new overlay columns of a series.
#include <map>

#include "python/src/constructors/families.h"
#include "python/src/feed/input.h"
#include "python/src/toolkit/json.h"
#include "spec/document/placeholders.h"
#include "spec/document/written_text.h"
#include "spec/overlays.h"

namespace torvex::python {
namespace {

// --- the new columns --------------------------------------------------------------------------------------

// The chain of a handle as a column, which is fed bars: a chain over plain numbers is refused.
template <class Out, class... Constant>
Adapter column_of(Carrier<Out, Constant...> handle, std::string_view name) {
    // Has to be tested first, because the last return takes whatever root is left for atoms. The
    // column's name is still at hand here for the message.
    if (root_of(handle) == Root::identity) {
        raise(PyExc_TypeError,
              fill("overlay column {} reads plain numbers, and there are only bars to feed it; root it at "
                   "a bar field such as close()",
                   in_quotes(name)));
    }
    // Constants have no root of their own and end up under Atom too, so `value(1.0)` makes a
    // column with the same number on every bar.
    if (root_of(handle) == Root::snapshot) return Adapter(under<Snapshot>(std::move(handle)));
    return Adapter(under<Atom>(std::move(handle)));
}

// Finds out which of the three handle types it was given and copies the handle out of its Python
// object, so the caller can go on using the original.
Adapter column_of(PyObject* handle, std::string_view name) {
    if (is_instance<AnySource>(handle)) return column_of(AnySource(*Shared<AnySource>(handle)), name);
    if (is_instance<AnySignal>(handle)) return column_of(AnySignal(*Shared<AnySignal>(handle)), name);
    if (is_instance<AnyStrSource>(handle)) return column_of(AnyStrSource(*Shared<AnyStrSource>(handle)), name);
    raise(PyExc_TypeError,
          fill("overlay column {} must be an Indicator, Signal, or StrSource (or pass the whole overlay "
               "set as a YAML string)",
               in_quotes(name)));
}

// The columns keep the order in which PyDict_Next yields the keys.
std::vector<OverlayColumns::Column> handles_in(PyObject* dict) {
    std::vector<OverlayColumns::Column> columns;
    PyObject *key, *value;
    // PyDict_Next lends key and value without a new reference, so nothing is released here, and
    // the dict must not grow or shrink during the loop.
    for (Py_ssize_t position = 0; PyDict_Next(dict, &position, &key, &value);) {
        if (!is_text(key)) raise(PyExc_TypeError, "overlay column names (dict keys) must be strings");
        const std::string name(text_of(key));
        columns.push_back({name, column_of(value, name)});
    }
    return columns;
}

// The new columns, as they were given: handles, which keep what they were fed, or expressions, which are built
// for each series with that series as their root.
class Definitions {
public:
    // Settles once which form was given. Afterwards document_ is set for YAML and unset for a
    // dict, and the other methods go by that alone. `params` fill placeholders, so they are read
    // only for YAML.
    Definitions(PyObject* overlays, PyObject* params) {
        if (is_text(overlays)) {
            const Params values = params_of(params);
            // Must be set before the first step that can fail: value_or_noted asks written_ for
            // its notes, and this is the text they refer to.
            written_.emplace(text_of(overlays));
            const Json document = value_or_noted(written_->load("(overlays)"));
            // Params are bound to the parsed document, not to the raw text: with N = 50, `!param
            // N` is replaced by the value 50 before the overlays are read.
            document_ = value_or_noted(
                OverlayDocument::read(value_or_noted(bind_params(document, values)), "(overlays)"));
        } else if (PyDict_Check(overlays)) {
            handles_ = handles_in(overlays);
        } else {
            raise(PyExc_TypeError,
                  "`overlays` must be a YAML string or a dict of {name: Indicator|Signal|StrSource}");
        }
    }

    // A document is built anew on each call, its expressions starting at `root`. Handles come back
    // as a copy of the same list, whatever the arguments are.
    std::vector<OverlayColumns::Column> columns(const SchemaPtr& input, const Json& root = {}) const {
        return document_ ? value_or_noted(document_->build(input, root)) : handles_;
    }
    // Checks the columns against the input's schema before any bar is computed. The result serves
    // as the pattern from which for_one_series makes the columns of each series.
    OverlayColumns prepare(const SchemaPtr& input) const {
        return value_or_raise(OverlayColumns::prepare(*input, columns(input)));
    }
    bool are_handles() const { return !document_; }

private:
    // The value of a result, or an error whose notes say where in the text the fault is.
    template <class T>
    T value_or_noted(Result<T> result) const {
        if (result) return std::move(*result);
        raise_with_notes(PyExc_ValueError, result.error().text(), written_->notes_on(result.error()));
    }

    // Kept as long as document_, because build runs after construction and may still fail, and its
    // notes are looked up in this text.
    std::optional<WrittenText> written_;
    std::optional<OverlayDocument> document_;
    std::vector<OverlayColumns::Column> handles_;
};

// --- the series -------------------------------------------------------------------------------------------

std::vector<Ref> read_series(PyObject* series) {
    const Ref iterator = iterator_over(series);
    if (!iterator) raise(PyExc_TypeError, "`series` must be a sequence of Atom or Snapshot");
    // The input is read to its end before anything is computed, since the shared schema has to be
    // known from all items first.
    std::vector<Ref> items;
    while (Ref item = next_item(iterator)) items.push_back(std::move(item));
    return items;
}

// The one schema of all overlays of the input.
class InputSchema {
public:
    void add(const Atom& atom) {
        // Atoms without overlays may stand among others; they neither set the schema nor conflict
        // with it.
        if (!atom.overlays) return;
        if (!schema_) schema_ = atom.overlays->schema();
        // For the first atom with overlays both sides are equal by the line above, so only later
        // ones can fail.
        if (schema_ != atom.overlays->schema()) {
            raise(
                PyExc_ValueError,
                "input atoms carry overlays bound to different schemas; compute_overlays needs one shared input schema");
        }
    }
    SchemaPtr get() const { return schema_ ? schema_ : Schema::empty(); }

private:
    SchemaPtr schema_;
};

// Treats all atoms as one series, in two passes: the first finds the schema, the second computes
// the columns. An empty input skips both loops and still returns the new schema.
Ref extend_atoms(const std::vector<Ref>& series, const Definitions& definitions) {
    std::vector<Atom> atoms;
    InputSchema schema;
    for (const Ref& item : series) {
        atoms.push_back(extract_atom(item.get()));
        schema.add(atoms.back());
    }
    const OverlayColumns prepared = definitions.prepare(schema.get());
    OverlayColumns overlays = prepared.for_one_series(definitions.columns(schema.get()));
    // Must go in the order of the series, as indicators build on the bars before. Each atom is
    // also passed as a snapshot of one entry, so columns rooted at a snapshot have something to
    // read.
    for (Atom& atom : atoms) atom = overlays.extend(atom, Snapshot::of_atom(atom));
    return tuple_of(overlays.schema(), atoms);
}

// The root of expressions that belong to a series: {pick: {symbol: BTC, stream: 1h}}.
Json root_of(const Snapshot::Entry& entry) {
    // An entry without a symbol gets the empty root, which is also the default of
    // Definitions::columns, even if it has a stream.
    if (!entry.symbol) return {};
    Json::Object pick{{"symbol", entry.symbol->str()}};
    if (entry.stream) pick.emplace("stream", entry.stream->str());
    return Json::Object{{"pick", std::move(pick)}};
}

// Keeps symbol and stream, so a handle over `pick("BTC")` can still find the BTC entry by its
// name.
Snapshot alone(const Snapshot::Entry& entry) {
    Snapshot snapshot;
    snapshot.push(entry.symbol, entry.stream, entry.atom);
    return snapshot;
}

// Runs the columns separately for each pair of symbol and stream. With BTC and ETH in every
// snapshot there are two sets of columns, each fed only when its own entry comes up.
Ref extend_snapshots(const std::vector<Ref>& series, const Definitions& definitions) {
    std::vector<Snapshot> snapshots = snapshots_from_sequence(to_python(series).get());
    InputSchema schema;
    for (const Snapshot& snapshot : snapshots) {
        for (const auto& entry : snapshot.entries()) schema.add(entry.atom);
    }
    const OverlayColumns prepared = definitions.prepare(schema.get());
    std::map<std::string, std::optional<OverlayColumns>> by_series;
    for (Snapshot& snapshot : snapshots) {
        Snapshot extended;
        for (const Snapshot::Entry& entry : snapshot.entries()) {
            // The first sight of a key inserts an empty optional, and that emptiness is what makes
            // the next lines build the columns. A symbol that first appears in the third snapshot
            // starts there.
            auto& overlays = by_series[Selector{entry.symbol, entry.stream}.debug()];
            if (!overlays)
                overlays = prepared.for_one_series(definitions.columns(schema.get(), root_of(entry)));
            // A handle knows of its own series only, an expression of all.
            const Snapshot& seen = definitions.are_handles() ? alone(entry) : snapshot;
            extended.push(entry.symbol, entry.stream, overlays->extend(entry.atom, seen));
        }
        // Replaced only after the inner loop: `entry` and `seen` may refer into the old snapshot,
        // and each expression has to see the entries as they came in, whatever their order.
        snapshot = std::move(extended);
    }
    // The schema comes from `prepared`, since by_series stays empty when no snapshot has an entry.
    return tuple_of(prepared.schema(), snapshots);
}

Ref compute_overlays(Arguments& arguments) {
    PyObject* series = arguments.take_object();
    PyObject* overlays = arguments.take_object();
    // Built before the series is read, so a fault in the overlays is raised before a long input is
    // gone through.
    const Definitions definitions(overlays, arguments.take_object());
    const std::vector<Ref> items = read_series(series);
    // The first item decides how the whole series is read. An empty one has none to ask and goes
    // the way of atoms.
    if (items.empty() || is_instance<Atom>(items[0].get())) return extend_atoms(items, definitions);
    // A plain dict counts as a snapshot here; snapshots_from_sequence does the conversion.
    if (is_instance<Snapshot>(items[0].get()) || PyDict_Check(items[0].get())) {
        return extend_snapshots(items, definitions);
    }
    raise(PyExc_TypeError, "`series` must be a sequence of Atom or Snapshot");
}

}  // namespace

Functions computed_overlay_functions() {
    return {
        function<"compute_overlays", "series, overlays, *, params=None", compute_overlays>(
            "Adds computed columns to the overlays of a series.\n\n"
            "`series` is a sequence of `Atom`s or of `Snapshot`s, `overlays` a dict of column\n"
            "names to `Indicator`, `Signal` or `StrSource` handles. Returns `(schema, series)`:\n"
            "the new schema, which keeps the old columns at their places, and the series with\n"
            "overlays bound to it. Read the columns with `get(schema, name)`.\n\n"
            "`overlays` may also be YAML, with expressions as strategy documents write them:\n\n"
            "    torvex.compute_overlays(atoms, \"slow: !ema {period: !param N}\", params={\"N\": 50})"),
    };
}

}  // namespace torvex::python
