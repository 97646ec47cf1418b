#include "spec/language/tags/fields.h"

namespace torvex {
namespace {

using enum Kind;

constexpr Tag kTags[] = {
    Tag("year", nullptr, source, "calendar", kReal, {kOtherSeries}, "The Gregorian year (e.g. `2024.0`)."),
    Tag("month", nullptr, source, "calendar", kReal, {kOtherSeries},
        "The Gregorian month, `1.0` (Jan) through `12.0` (Dec)."),
    Tag("day", nullptr, source, "calendar", kReal, {kOtherSeries},
        "The day of the month, `1.0` through `31.0`."),
    Tag("hour", nullptr, source, "calendar", kReal, {kOtherSeries},
        "The hour of the day (UTC), `0.0` through `23.0`."),
    Tag("minute", nullptr, source, "calendar", kReal, {kOtherSeries},
        "The minute of the hour, `0.0` through `59.0`."),
    Tag("second", nullptr, source, "calendar", kReal, {kOtherSeries},
        "The second of the minute, `0.0` through `59.0`."),
    Tag("day_of_week", nullptr, source, "calendar", kReal, {kOtherSeries},
        "ISO 8601 weekday, `1.0` (Monday) through `7.0` (Sunday)."),
    Tag("day_of_year", nullptr, source, "calendar", kReal, {kOtherSeries},
        "Day of the year, `1.0` through `366.0`."),
    Tag("week_of_year", nullptr, source, "calendar", kReal, {kOtherSeries},
        "ISO 8601 week of the year, `1.0` through `53.0`."),
    Tag("quarter", nullptr, source, "calendar", kReal, {kOtherSeries},
        "Calendar quarter, `1.0` through `4.0`."),
    Tag("unix_seconds", nullptr, source, "calendar", kReal, {kOtherSeries},
        "Unix seconds since the epoch (as a Real)."),
    Tag("unix_millis", nullptr, source, "calendar", kReal, {kOtherSeries},
        "Unix milliseconds since the epoch (as a Real)."),
    Tag("time", nullptr, source, "calendar", kTime, {kOtherSeries},
        "The raw bar-open Timestamp payload (yields `PayloadType::Time`, not a scalar). The `Timestamp` twin of "
        "Current."),
};

}  // namespace

std::span<const Tag> calendar_tags() { return kTags; }

}  // namespace torvex
