#include "python/src/feed/one_series.h"

#include <set>

#include "base/text.h"
#include "python/src/feed/dates.h"

namespace torvex::python {
namespace {

// Whether no time is there twice, as pandas and polars know at once.
bool are_unique(const Ref& times) {
    if (offers(times.get(), "n_unique")) {
        const Ref different = call(attribute(times.get(), "n_unique").get());
        return converted<std::int64_t>(different.get()) == checked(PyObject_Size(times.get()));
    }
    return probed(PyObject_GetAttrString(times.get(), "is_unique")).get() == Py_True;
}

// Whether a time is there with two names. A row without any, such as one of the company "NA", has one of its own.
bool has_time_with_two(const Ref& names, const Ref& times) {
    if (are_unique(times)) return false;
    const Ref name_at = Ref::owned(PyDict_New());
    const Ref each_name = iterator_over(names.get()), each_time = iterator_over(times.get());
    while (const Ref time = next_item(each_time)) {
        const Ref written = next_item(each_name);
        const Ref name = written && is_text(written.get()) ? written : none();
        PyObject* const known = PyDict_GetItemWithError(name_at.get(), time.get());
        if (known && checked(PyObject_RichCompareBool(known, name.get(), Py_NE))) return true;
        if (!known) checked(PyErr_Occurred() ? -1 : PyDict_SetItem(name_at.get(), time.get(), name.get()));
    }
    return false;
}

// One of the names in a column or in a level of an index, where they are those of several symbols.
std::optional<std::string> one_of_several(const Ref& names, const Ref& times) {
    std::set<std::string> different;
    bool is_one_missing = false;
    const Ref each = iterator_over(call(attribute(names.get(), "unique").get()).get());
    while (const Ref name = next_item(each)) {
        if (is_text(name.get())) {
            different.emplace(text_of(name.get()));
        } else {
            is_one_missing = true;
        }
    }
    if (different.empty() || different.size() + is_one_missing < 2) return std::nullopt;
    const std::string& first = *different.begin();
    const bool are_several = times ? has_time_with_two(names, times) : different.size() > 1;
    return are_several && !time_of(first) ? std::optional(first) : std::nullopt;
}

std::string advice(const std::string& those_of_one, const std::string& all) {
    return fill("`{}` gives those of one, and `{}` takes all as one series", those_of_one, all);
}

// The sessions of a day, and its hours, have levels of their own as well, and are there on each.
bool is_part_of_day(const Ref& level) {
    const Ref name = attribute(level.get(), "name");
    if (!is_text(name.get())) return false;
    const std::string called = lower_case(text_of(name.get()));
    return called.contains("session") || called.contains("time") || called.contains("hour");
}

// Advice where there are several symbols; empty where there are not.
std::string advice_on_index(PyObject* rows) {
    const Ref index = attribute(rows, "index");
    const auto levels = From<std::int64_t>::convert(attribute(index.get(), "nlevels").get());
    for (std::int64_t level = 0; levels > 1 && level < levels; ++level) {
        const Ref number = to_python(level);
        const Ref names = call(attribute(index.get(), "get_level_values").get(), number);
        if (is_part_of_day(names)) continue;
        const auto name = one_of_several(names, call(attribute(index.get(), "droplevel").get(), number));
        if (!name) continue;
        return advice(fill("frame.xs(\"{}\"{})", *name, level ? fill(", level={}", level) : ""),
                      fill("frame.droplevel({})", level));
    }
    return "";
}
std::string advice_on_column(const Table& rows, std::string_view column) {
    const Ref names = rows.column(column);
    const auto name = names ? one_of_several(names, times_of(rows)) : std::nullopt;
    if (!name) return "";
    const bool is_of_pandas = offers(names.get(), "array");
    return is_of_pandas ? advice(fill("frame[frame[\"{}\"] == \"{}\"]", column, *name),
                                 fill("frame.drop(columns=\"{}\")", column))
                        : advice(fill("frame.filter(polars.col(\"{}\") == \"{}\")", column, *name),
                                 fill("frame.drop(\"{}\")", column));
}

}  // namespace

void expect_one_series(const Table& rows) {
    std::string advice = tried([&] { return advice_on_index(rows.rows()); });
    for (const char* column : {"symbol", "Symbol", "ticker", "Ticker", "asset", "coin", "pair", "instrument"}) {
        if (rows && advice.empty()) advice = tried([&] { return advice_on_column(rows, column); });
    }
    if (advice.empty()) return;
    raise_with_notes(PyExc_ValueError, "the rows are of several symbols, and would be taken for one series",
                     {advice});
}

}  // namespace torvex::python
