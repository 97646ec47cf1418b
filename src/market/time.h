// Instants and calendar dates, always in UTC.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>

namespace torvex {

struct DateTime {
    std::chrono::year_month_day date;
    std::chrono::sys_days day;
    int hour, minute, second, millisecond;
};

// Milliseconds since 1970-01-01T00:00:00Z. A bar's time is the moment it opened.
struct Timestamp {
    std::int64_t milliseconds = 0;

    // The date and the time of day in the Gregorian calendar; nothing outside the years -9999 to 9999.
    std::optional<DateTime> to_datetime() const;

    auto operator<=>(const Timestamp&) const = default;
};

}  // namespace torvex
