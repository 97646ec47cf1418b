#include "python/src/feed/dates.h"

#include <algorithm>

#include "python/src/toolkit/convert.h"

namespace torvex::python {
namespace {

// The date at a place as its text, which sorts as dates do; empty for anything else, such as the number of a row.
std::string date_at(const Ref& dates, Py_ssize_t place) {
    const Ref date = Ref::owned(PySequence_GetItem(dates.get(), place));
    std::string text(text_of(Ref::owned(PyObject_Str(date.get())).get()));
    const auto is_like = [](char letter, char pattern) {
        return pattern == '0' ? '0' <= letter && letter <= '9' : letter == pattern;
    };
    constexpr std::string_view pattern = "0000-00";
    return std::ranges::equal(text.substr(0, pattern.size()), pattern, is_like) ? text : "";
}
bool says(const Ref& index, const char* property) {
    return checked(PyObject_IsTrue(attribute(index.get(), property).get())) == 1;
}

constexpr const char* kFalling =
    "the dates of the rows go back in time. Rows are taken as they come, so the oldest has to be first";

// The ends alone tell of rows that begin with the newest. There may be a million texts between them.
RowDates ends_of(const Ref& dates) {
    RowDates ends{date_at(dates, 0), date_at(dates, -1)};
    if (!ends.last.empty() && ends.last < ends.first) ends.doubts = {kFalling};
    return ends;
}

// An index of times knows its order, or finds it out once.
RowDates dates_of_index(PyObject* rows) {
    const Ref index = attribute(rows, "index");
    RowDates dates = ends_of(index);
    const bool has_times = !dates.first.empty() && PyObject_HasAttrString(index.get(), "tz_localize");
    if (!dates.doubts.empty() || !has_times) return dates;
    if (!says(index, "is_monotonic_increasing")) {
        dates.doubts = {kFalling};
    } else if (!says(index, "is_unique")) {
        dates.doubts = {"the index has a date twice: each of its rows counts"};
    }
    return dates;
}

RowDates dates_of_column(PyObject* rows, const char* name) {
    const Ref key = to_python(name);
    if (!checked(PySequence_Contains(rows, key.get()))) return {};
    const Ref column = Ref::owned(PyObject_GetItem(rows, key.get()));
    // A series of pandas is asked by the labels of its rows, and its array by their places.
    const bool is_labelled = PyObject_HasAttrString(column.get(), "array");
    return ends_of(is_labelled ? attribute(column.get(), "array") : column);
}

// What a look gives, or nothing where it fails: most rows have no dates there.
RowDates tried(auto look) {
    try {
        return look();
    } catch (const PythonError&) {
        discard_exception();
        return {};
    }
}

}  // namespace

RowDates dates_of(PyObject* rows) {
    RowDates dates = tried([&] { return dates_of_index(rows); });
    if (!PyDict_Check(rows) && !PyObject_HasAttrString(rows, "columns")) return dates;
    for (const char* name : {"date", "Date", "time", "Time"}) {
        if (dates.first.empty()) dates = tried([&] { return dates_of_column(rows, name); });
    }
    return dates;
}

Doubts doubts_about_past(std::string_view chain, const std::string& fed_until, const RowDates& dates) {
    if (dates.first.empty() || dates.first >= fed_until) return {};
    return {fill(
        "{} was fed up to {} before, and goes on from there with rows from {} on. `reset()` has an indicator start anew, "
        "and each series wants one of its own",
        chain, fed_until, dates.first)};
}

}  // namespace torvex::python
