// Times as providers write them: whole milliseconds or seconds since 1970, UTC.
#pragma once

#include "market/frequency.h"

namespace torvex {

std::int64_t now_in_milliseconds();

std::int64_t to_seconds(std::int64_t milliseconds);  // rounded down
std::int64_t to_milliseconds(std::int64_t seconds);  // as near as can be where it is out of range

// 2023-01-01 00:05:00, UTC, in milliseconds.
Result<std::int64_t> parse_date_time(std::string_view text);

// A real as a whole number: without its fraction, and as near as can be.
std::int64_t truncated(double value);

// When the bar that a time lies in begins. Weeks begin on Mondays and months on their first days; several of
// them are counted from 1970 on, as all else, and then a month is 30 days.
std::int64_t bar_start(std::int64_t milliseconds, Frequency interval);

}  // namespace torvex
