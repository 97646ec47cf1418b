// Instants and calendar dates, always in UTC.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>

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

    // 2024-01-31T00:00:00Z, with a fraction only where there is one. Outside the years 0 to 9999 the
    // milliseconds.
    std::string as_text() const;

    auto operator<=>(const Timestamp&) const = default;
};

}  // namespace torvex
