#include "python/src/feed/dates.h"

#include <algorithm>

#include "evaluation/run_doubts.h"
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

// A date as its text, which sorts as dates do; empty for anything else, such as the number of a row.
std::string date_text(const Ref& date) {
    constexpr std::int64_t least = 100'000'000;  // 1973, in seconds
    if (PyIndex_Check(date.get())) {
        const std::int64_t number = converted<std::int64_t>(date.get()).value_or(0);
        return number < least ? "" : time_since_1970(number);
    }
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

// The dates of rows: an index or a series of pandas, a series of polars, an array or a list.
struct Dates {
    Ref column;
    Ref by_place;  // the same for who asks by the numbers of rows
    bool is_index = false;
    bool are_texts = false;
    std::string first{};

    Ref at(Py_ssize_t place) const { return Ref::owned(PySequence_GetItem(by_place.get(), place)); }
};

// Whether no date is before the one above it, as pandas knows or finds out, and polars. Rows without a date are between
// dates that are in order, too.
bool are_in_order(PyObject* dates) {
    if (offers(dates, "is_sorted")) {
        const Ref known = has_nulls(dates) ? result_of(dates, "drop_nulls") : Ref::to(dates);
        return result_of(known.get(), "is_sorted").get() == Py_True;
    }
    constexpr const char* rises = "is_monotonic_increasing";
    return !offers(dates, rises) || says(dates, rises) || says(result_of(dates, "dropna").get(), rises);
}

// The same of texts, which are slow to compare: the days of a thousand tell as well whether the rows lie in any order. Within
// a day clocks may go back.
bool are_texts_in_order(const Dates& dates) {
    const Py_ssize_t rows = checked(PyObject_Size(dates.by_place.get()));
    const Py_ssize_t looks = std::min<Py_ssize_t>(rows, 1000);
    std::string last;
    for (Py_ssize_t look = 0; look < looks; ++look) {
        std::string day = date_text(dates.at(look * rows / looks)).substr(0, 10);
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

// Nothing where the first is no date.
std::optional<Dates> checked_dates(Dates dates) {
    const Ref first = dates.at(0);
    dates.first = date_text(first);
    dates.are_texts = is_text(first.get());
    return dates.first.empty() ? std::nullopt : std::optional(std::move(dates));
}

std::optional<Dates> dates_in_index(PyObject* rows) {
    const Ref index = probed(PyObject_GetAttrString(rows, "index"));
    if (!index || !PySequence_Check(index.get())) return std::nullopt;  // a list has a method of that name
    return checked_dates({index, index, true});
}
std::optional<Dates> dates_in_column(const Table& rows, const char* name) {
    const Ref column = rows.column(name);
    if (!column) return std::nullopt;
    // A series of pandas is asked by the labels of its rows, and its array by their places.
    const bool is_labelled = offers(column.get(), "array");
    return checked_dates({column, is_labelled ? attribute(column.get(), "array") : column});
}
std::optional<Dates> find_dates(const Table& rows) {
    if (auto dates = tried([&] { return dates_in_index(rows.rows()); })) return dates;
    for (const char* name :
         {"date", "Date", "time", "Time", "datetime", "Datetime", "timestamp", "Timestamp", "open_time"}) {
        if (auto dates = tried([&] { return dates_in_column(rows, name); })) return dates;
    }
    return std::nullopt;
}

// The ends alone tell of rows that begin with the newest, in a list or an array, too.
Doubts doubts_about_order(const Dates& dates, const std::string& last) {
    PyObject* const column = dates.column.get();
    const bool have_turned = !last.empty() && last < dates.first;
    const bool rise =
        dates.are_texts ? are_texts_in_order(dates) : are_in_order(column) || do_clocks_go_back(column);
    if (have_turned || !rise) {
        return {
            "the dates of the rows go back in time. Rows are taken as they come, so the oldest has to be first"};
    }
    if (!dates.is_index || dates.are_texts || says(column, "is_unique") || do_clocks_go_back(column)) return {};
    return {"the index has a date twice: each of its rows counts"};
}

}  // namespace

RowDates dates_of(const Table& rows) {
    return tried([&]() -> RowDates {
        const std::optional<Dates> dates = find_dates(rows);
        if (!dates) return {};
        const std::string last = date_text(dates->at(-1));
        return {dates->first, last, doubts_about_order(*dates, last)};
    });
}

Ref times_of(const Table& rows) {
    if (const std::optional<Dates> dates = find_dates(rows)) return dates->column;
    const Ref index = probed(PyObject_GetAttrString(rows.rows(), "index"));
    return index && offers(index.get(), "levels") ? index : Ref();
}

std::optional<Timestamp> time_of(std::string date) {
    constexpr std::string_view midnight = "0000-01-01 00:00:00";
    if (date.size() < midnight.size()) date += midnight.substr(std::min(date.size(), midnight.size()));
    date.resize(midnight.size());
    std::ranges::replace(date, 'T', ' ');
    const Result<std::int64_t> time = parse_date_time(date);
    return time ? std::optional(Timestamp{*time}) : std::nullopt;
}

Doubts doubts_about_days(std::uint64_t built_of, PyObject* rows) {
    if (built_of <= 1) return {};
    const Ref dates = times_of(Table(rows));
    if (!dates) return {};
    const auto times = tried([&] {
        const Ref array = call(attribute(dates.get(), "__array__").get(), to_python("datetime64[ms]"));
        const Column counts =
            Column::of(call(attribute(array.get(), "astype").get(), to_python("int64")).get(), "");
        std::vector<Timestamp> times;
        for (const double count : counts.values()) times.push_back({static_cast<std::int64_t>(count)});
        return times;
    });
    return torvex::doubts_about_days(built_of, times);
}

Doubts doubts_about_past(std::string_view chain, const std::string& fed_until, const RowDates& dates) {
    if (dates.first.empty() || dates.first >= fed_until) return {};
    return {fill(
        "{} was fed up to {} before, and goes on from there with rows from {} on. `reset()` has an indicator start anew, "
        "and each series wants one of its own",
        chain, fed_until, dates.first)};
}

}  // namespace torvex::python
