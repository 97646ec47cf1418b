#include "python/src/feed/one_series.h"

#include <optional>

#include "python/src/feed/tables.h"
#include "python/src/toolkit/convert.h"

namespace torvex::python {
namespace {

// The first of the names in a level of an index or in a column, where they are texts and not all the same.
std::optional<std::string> first_of_several(const Ref& names) {
    const Ref iterator = iterator_over(names.get());
    const Ref first = iterator ? next_item(iterator) : Ref();
    if (!first || !is_text(first.get())) return std::nullopt;
    const Ref different = call(attribute(names.get(), "unique").get());
    if (checked(PyObject_Size(different.get())) < 2) return std::nullopt;
    return std::string(text_of(first.get()));
}

// How to get the rows of one symbol, where there are those of several. Empty where there are not.
std::string advice_on_index(PyObject* rows) {
    const Ref index = attribute(rows, "index");
    const auto levels = converted<std::int64_t>(attribute(index.get(), "nlevels").get()).value_or(1);
    for (std::int64_t level = 0; levels > 1 && level < levels; ++level) {
        const auto name =
            first_of_several(call(attribute(index.get(), "get_level_values").get(), to_python(level)));
        if (name) return fill("frame.xs(\"{}\"{})", *name, level ? fill(", level={}", level) : "");
    }
    return "";
}
std::string advice_on_column(PyObject* frame, std::string_view column) {
    const Ref key = to_python(column);
    if (!checked(PySequence_Contains(frame, key.get()))) return "";
    const Ref names = Ref::owned(PyObject_GetItem(frame, key.get()));
    const auto name = first_of_several(names);
    if (!name) return "";
    const bool is_of_pandas = PyObject_HasAttrString(names.get(), "array");
    return is_of_pandas ? fill("frame[frame[\"{}\"] == \"{}\"]", column, *name)
                        : fill("frame.filter(polars.col(\"{}\") == \"{}\")", column, *name);
}

}  // namespace

void expect_one_series(PyObject* rows) {
    std::string advice = tried([&] { return advice_on_index(rows); });
    const bool has_names = is_table(rows);
    for (const char* column : {"symbol", "Symbol", "ticker", "Ticker", "asset", "coin", "pair", "instrument"}) {
        if (has_names && advice.empty()) advice = tried([&] { return advice_on_column(rows, column); });
    }
    if (advice.empty()) return;
    raise_with_notes(PyExc_ValueError, "the rows are of several symbols, and would be taken for one series",
                     {fill("`{}` gives those of one", advice)});
}

}  // namespace torvex::python
