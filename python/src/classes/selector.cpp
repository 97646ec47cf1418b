#include "python/src/classes/market.h"
#include "python/src/toolkit/hash.h"

namespace torvex::python {
namespace {

constexpr const char* kWrongKey =
    "Snapshot keys must be a Selector, a str (symbol), a Frequency, or a (symbol, stream) tuple";

Selector make(Arguments& arguments) {
    Selector selector;
    if (const auto symbol = arguments.take<std::optional<std::string_view>>())
        selector.symbol = Symbol(*symbol);
    if (PyObject* stream = arguments.take_object(); stream != Py_None) selector.stream = coerce_stream(stream);
    return selector;
}

std::optional<std::string> symbol(const Selector& selector) {
    return selector.symbol ? std::optional(selector.symbol->str()) : std::nullopt;
}
std::optional<std::string> stream(const Selector& selector) {
    return selector.stream ? std::optional(selector.stream->str()) : std::nullopt;
}
bool is_empty(const Selector& selector) { return selector.is_empty(); }
bool matches(const Selector& selector, Arguments& arguments) {
    const Selector entry = coerce_selector(arguments.take_object());
    return selector.matches(entry.symbol, entry.stream);
}

std::string write(const Selector& selector) {
    std::vector<std::string> parts;
    if (selector.symbol) parts.push_back("symbol=" + in_quotes(selector.symbol->str()));
    if (selector.stream) parts.push_back("stream=" + in_quotes(selector.stream->str()));
    return fill("Selector({})", joined(parts, ", "));
}
Ref reduce(const Selector& selector) { return rebuilt_by_class<Selector>(symbol(selector), stream(selector)); }

// A selector equals whatever would be read as the same key.
PyObject* compare(PyObject* self, PyObject* other, int operation) {
    if (operation != Py_EQ && operation != Py_NE) return Ref::to(Py_NotImplemented).release();
    bool equal = false;
    try {
        equal = *Shared<Selector>(self) == coerce_selector(other);
    } catch (const PythonError&) {
        discard_exception();
    }
    return to_python(equal == (operation == Py_EQ)).release();
}

Py_hash_t hash(PyObject* self) {
    const Shared<Selector> selector(self);
    Hasher hasher;
    hasher.add(std::uint64_t{selector->symbol.has_value()});
    if (selector->symbol) hasher.add(selector->symbol->str());
    hasher.add(std::uint64_t{selector->stream.has_value()});
    if (selector->stream) hasher.add(selector->stream->str());
    return hasher.finish();
}

// The text of a str that can be written as UTF-8; other objects are no key.
std::string_view key_text(PyObject* value) {
    if (const auto text = converted<std::string_view>(value)) return *text;
    raise(PyExc_TypeError, kWrongKey);
}

}  // namespace

StreamId coerce_stream(PyObject* value) {
    if (is_instance<Frequency>(value)) return StreamId(*Shared<Frequency>(value));
    if (!is_text(value)) {
        raise(PyExc_TypeError, "expected a str stream id (e.g. \"1h\", \"dollar-1e6\") or a Frequency");
    }
    return StreamId(std::string(text_of(value)));
}

Selector coerce_selector(PyObject* value) {
    if (is_instance<Selector>(value)) return *Shared<Selector>(value);
    if (is_instance<Frequency>(value)) return {{}, coerce_stream(value)};
    if (!PyTuple_Check(value) || PyTuple_Size(value) != 2) return {Symbol(key_text(value)), {}};
    Selector selector{Symbol(key_text(PyTuple_GetItem(value, 0))), {}};
    if (PyObject* stream = PyTuple_GetItem(value, 1); stream != Py_None)
        selector.stream = coerce_stream(stream);
    return selector;
}

template <>
const ClassRow& class_row<Selector>() {
    static const ClassRow row = {
        .name = "Selector",
        .doc =
            "Names which entry of a `Snapshot` is meant.\n\n"
            "A part that is left out matches anything; the empty selector stands for a pick without a query. Where\n"
            "a selector is expected, a str (the symbol), a `Frequency` (the stream) or a (symbol, stream) pair\n"
            "serves as well.",
        .constructor = constructor<"symbol=None, stream=None", make>(),
        .methods = {method<"is_empty", "", is_empty>("Whether both parts are left out."),
                    method<"matches", "entry", matches>("Whether an entry with these tags is meant."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the selector.")},
        .properties = {property<symbol>("symbol", "The asset's name, or None."),
                       property<stream>("stream", "The name of the series, or None.")},
        .slots = {repr<write>(), slot<compare>(Py_tp_richcompare), slot<hash>(Py_tp_hash)},
    };
    return row;
}

}  // namespace torvex::python
