// The dates of the rows of a frame or a series. Nothing is computed of them, but they tell whether the rows are in order.
#pragma once

#include "evaluation/bar_doubts.h"
#include "python/src/feed/tables.h"

namespace torvex::python {

// They are the index of pandas, or a column such as `date` or `open_time`. As texts, which sort as they do; empty where rows have none.
struct RowDates {
    std::string first{}, last{};
    Doubts doubts{};
};
RowDates dates_of(const Table& rows);

// All of them, as the rows have them, or an index of several levels, such as dates and sessions. Null where there is neither.
Ref times_of(const Table& rows);

// The time that such a text tells, where it does.
std::optional<Timestamp> time_of(std::string date);

// Of days that are built of so many rows each, where some are missing.
Doubts doubts_about_days(std::uint64_t built_of, PyObject* rows);

// Of rows for a chain that has been fed up to some date before, and goes on from there. It is "this indicator".
Doubts doubts_about_past(std::string_view chain, const std::string& fed_until, const RowDates& dates);

}  // namespace torvex::python
