// The calendar of a bar's time.
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Binds the field at compile time, which leaves a function without parameters. `of_time` needs
// that shape, since it calls its maker with nothing.
template <CalendarField field>
OperatorOf<double(Atom)> calendar() {
    return make::calendar(field);
}

// Makes a tag's builder from a maker and the clock of its `source`. For `hour` without a `source`,
// the null node goes to `Builder::clock`, which gives `PickTimed()`, and the calendar operator is
// then laid over that chain.
template <auto maker>
Result<AnyChain> of_time(Builder& builder, const NodePtr& source) {
    // The clock is asked for, not `series`, because only the clock refuses built bars, which have
    // no time, and reads the time without going by the root when no `source` is given.
    Result<Chain<Snapshot, Atom>> clock = in_field("source", builder.clock(source));
    if (!clock) return std::unexpected(std::move(clock.error()));
    return over_expressions(maker(), std::move(*clock));
}

// Twelve rows give a real and the last gives a time, so `time` passes its maker directly, without
// a calendar field. A real holds whole numbers exactly up to 2^53, about 9.0e15, and present-day
// Unix milliseconds are near 1.7e12, so `unix_millis` loses nothing.
constexpr Tag kTags[] = {
    Tag("year", made<of_time<calendar<CalendarField::year>>>, source, "calendar", kReal, {kOtherSeries},
        "The Gregorian year (e.g. `2024.0`)."),
    Tag("month", made<of_time<calendar<CalendarField::month>>>, source, "calendar", kReal, {kOtherSeries},
        "The Gregorian month, `1.0` (Jan) through `12.0` (Dec)."),
    Tag("day", made<of_time<calendar<CalendarField::day>>>, source, "calendar", kReal, {kOtherSeries},
        "The day of the month, `1.0` through `31.0`."),
    Tag("hour", made<of_time<calendar<CalendarField::hour>>>, source, "calendar", kReal, {kOtherSeries},
        "The hour of the day (UTC), `0.0` through `23.0`."),
    Tag("minute", made<of_time<calendar<CalendarField::minute>>>, source, "calendar", kReal, {kOtherSeries},
        "The minute of the hour, `0.0` through `59.0`."),
    Tag("second", made<of_time<calendar<CalendarField::second>>>, source, "calendar", kReal, {kOtherSeries},
        "The second of the minute, `0.0` through `59.0`."),
    Tag("day_of_week", made<of_time<calendar<CalendarField::day_of_week>>>, source, "calendar", kReal,
        {kOtherSeries}, "ISO 8601 weekday, `1.0` (Monday) through `7.0` (Sunday)."),
    Tag("day_of_year", made<of_time<calendar<CalendarField::day_of_year>>>, source, "calendar", kReal,
        {kOtherSeries}, "Day of the year, `1.0` through `366.0`."),
    Tag("week_of_year", made<of_time<calendar<CalendarField::week_of_year>>>, source, "calendar", kReal,
        {kOtherSeries}, "ISO 8601 week of the year, `1.0` through `53.0`."),
    Tag("quarter", made<of_time<calendar<CalendarField::quarter>>>, source, "calendar", kReal, {kOtherSeries},
        "Calendar quarter, `1.0` through `4.0`."),
    Tag("unix_seconds", made<of_time<calendar<CalendarField::unix_seconds>>>, source, "calendar", kReal,
        {kOtherSeries}, "Unix seconds since the epoch (as a Real)."),
    Tag("unix_millis", made<of_time<calendar<CalendarField::unix_millis>>>, source, "calendar", kReal,
        {kOtherSeries}, "Unix milliseconds since the epoch (as a Real)."),
    Tag("time", made<of_time<make::time>>, source, "calendar", kTime, {kOtherSeries},
        "When the bar began, as a time and not as a number."),
};

}  // namespace

// The rows keep their order in the list of all tags, where they come after those of the timeframes
// and before the conditions.
std::span<const Tag> calendar_tags() { return kTags; }

}  // namespace torvex
