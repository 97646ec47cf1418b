#include "python/src/feed/dates.h"

#include <algorithm>

#include "python/src/feed/column.h"
#include "python/src/feed/tables.h"
#include "python/src/toolkit/convert.h"
#include "sources/times.h"

namespace torvex::python {
namespace {

// A number of seconds, or of smaller units, since 1970 as the time that it stands for: the unit that brings it near today.
std::string time_since_1970(std::int64_t number) {
    constexpr std::int64_t latest = 10'000'000'000'000;  // in milliseconds: the year 2286
    if (number < latest / 1000) number *= 1000;
    while (number >= latest) number /= 1000;
    return Timestamp{number}.as_text();
}

// The date at a place as its text, which sorts as dates do; empty for anything else, such as the number of a row.
std::string date_at(const Ref& dates, Py_ssize_t place) {
    const Ref date = Ref::owned(PySequence_GetItem(dates.get(), place));
    constexpr std::int64_t least = 100'000'000;  // 1973, in seconds
    if (const auto number = converted<std::int64_t>(date.get()))
        return *number < least ? "" : time_since_1970(*number);
    std::string text(text_of(Ref::owned(PyObject_Str(date.get())).get()));
    const auto is_like = [](char letter, char pattern) {
        return pattern == '0' ? '0' <= letter && letter <= '9' : letter == pattern;
    };
    constexpr std::string_view pattern = "0000-00";
    return std::ranges::equal(text.substr(0, pattern.size()), pattern, is_like) ? text : "";
}

bool says(PyObject* dates, const char* property) {
    return checked(PyObject_IsTrue(attribute(dates, property).get())) == 1;
}
Ref result_of(PyObject* dates, const char* method) { return call(attribute(dates, method).get()); }

// Whether no date is before the one above it, as an index or a series of pandas knows or finds out, or one of polars. Rows
// without a date are between dates that are in order, too.
bool are_in_order(PyObject* dates) {
    if (PyObject_HasAttrString(dates, "is_sorted")) {
        return result_of(result_of(dates, "drop_nulls").get(), "is_sorted").get() == Py_True;
    }
    constexpr const char* rises = "is_monotonic_increasing";
    return !PyObject_HasAttrString(dates, rises) || says(dates, rises) ||
           says(result_of(dates, "dropna").get(), rises);
}

bool are_texts(const Ref& by_place) { return is_text(Ref::owned(PySequence_GetItem(by_place.get(), 0)).get()); }

// The same of texts, which are slow to compare: the days of a thousand tell as well whether the rows lie in any order. Within
// a day clocks may go back.
bool are_texts_in_order(const Ref& by_place) {
    const Py_ssize_t rows = checked(PyObject_Size(by_place.get())), looks = std::min<Py_ssize_t>(rows, 1000);
    std::string last;
    for (Py_ssize_t look = 0; look < looks; ++look) {
        std::string day = date_at(by_place, look * rows / looks).substr(0, 10);
        if (day.empty()) continue;
        if (day < last) return false;
        last = std::move(day);
    }
    return true;
}

// Whether dates that are not in order, or are there twice, are so only on nights when clocks go back.
bool do_clocks_go_back(PyObject* dates) {
    return tried([&] {
        const Ref nanoseconds = call(attribute(dates, "astype").get(), to_python("datetime64[ns]"));
        const Column times =
            Column::of(call(attribute(nanoseconds.get(), "astype").get(), to_python("int64")).get(), "");
        for (std::size_t row = 1; row < times.size(); ++row) {
            const auto time_at = [&](std::size_t at) {
                return Timestamp{static_cast<std::int64_t>(times[at] / 1e6)};
            };
            const Timestamp last = time_at(row - 1), now = time_at(row);
            if (now <= last && !is_hour_again(last, now)) return false;
        }
        return true;
    });
}

// The ends alone tell of rows that begin with the newest, in a list or an array, too.
RowDates dates_in(const Ref& by_place, PyObject* dates) {
    RowDates found{date_at(by_place, 0), date_at(by_place, -1)};
    if (found.first.empty()) return found;
    const bool have_turned = !found.last.empty() && found.last < found.first;
    const bool rise =
        are_texts(by_place) ? are_texts_in_order(by_place) : are_in_order(dates) || do_clocks_go_back(dates);
    if (have_turned || !rise) {
        found.doubts = {
            "the dates of the rows go back in time. Rows are taken as they come, so the oldest has to be first"};
    }
    return found;
}

RowDates dates_of_index(PyObject* rows) {
    const Ref index = attribute(rows, "index");
    RowDates dates = dates_in(index, index.get());
    if (dates.first.empty() || !dates.doubts.empty() || are_texts(index)) return dates;
    if (!says(index.get(), "is_unique") && !do_clocks_go_back(index.get())) {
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
    return dates_in(is_labelled ? attribute(column.get(), "array") : column, column.get());
}

}  // namespace

RowDates dates_of(PyObject* rows) {
    RowDates dates = tried([&] { return dates_of_index(rows); });
    if (!is_table(rows)) return dates;
    for (const char* name :
         {"date", "Date", "time", "Time", "datetime", "Datetime", "timestamp", "Timestamp", "open_time"}) {
        if (dates.first.empty()) dates = tried([&] { return dates_of_column(rows, name); });
    }
    return dates;
}

std::optional<Timestamp> time_of(std::string date) {
    constexpr std::string_view midnight = "0000-01-01 00:00:00";
    if (date.size() < midnight.size()) date += midnight.substr(std::min(date.size(), midnight.size()));
    date.resize(midnight.size());
    std::ranges::replace(date, 'T', ' ');
    const Result<std::int64_t> time = parse_date_time(date);
    return time ? std::optional(Timestamp{*time}) : std::nullopt;
}

Doubts doubts_about_past(std::string_view chain, const std::string& fed_until, const RowDates& dates) {
    if (dates.first.empty() || dates.first >= fed_until) return {};
    return {fill(
        "{} was fed up to {} before, and goes on from there with rows from {} on. `reset()` has an indicator start anew, "
        "and each series wants one of its own",
        chain, fed_until, dates.first)};
}

}  // namespace torvex::python
