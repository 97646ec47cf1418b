/*
 * Checks the readings taken from a bar's time, such as year, ISO week and hour, against a table of
 * known dates, at the ends of the supported years and beyond them. A reading depends on the time
 * of the bar alone, so most checks need no candle. The later tests run whole chains, to see that a
 * reading is saved, loaded and dropped with the bar, and that a change of reading marks the start
 * of a period.
 */
#include "indicators/calendar.h"

#include "every_indicator.h"
#include "indicators/change.h"
#include "indicators/makers.h"

namespace torvex {
namespace {

Chain<Atom, Atom> atoms() { return Identity<Atom>(); }

const IndicatorRow calendar[] = {
    {"hour", [] { return over(Calendar{CalendarField::hour}, atoms()); }},
    {"rollover", [] { return over(make::rollover(CalendarField::day), atoms()); }},
    {"is_weekday", [] { return over(IsWeekday{}, atoms()); }},
    {"is_weekend", [] { return over(IsWeekend{}, atoms()); }},
};
INSTANTIATE_TEST_SUITE_P(Calendar, EveryIndicator, testing::ValuesIn(calendar), row_name);

// The first millisecond of the year -9999 and the last of 9999, both still inside the range.
constexpr std::int64_t first_millisecond = -377705116800'000, last_millisecond = 253402300799'999;

// The rows are chosen for their edges. One millisecond before 1970 is 23:59:59 with -1 as its
// second count, so times round down and not towards zero. That day is in week 1 already though its
// year is still 1969, and 2021-01-01 is still in week 53.
TEST(Calendar, AgreesWithAnIndependentCalendar) {
    // From Python's datetime; years before 1 are moved by whole cycles of 400 years, in which weekdays repeat.
    const struct {
        std::int64_t time;
        std::vector<double> fields;  // in the order of CalendarField
    } days[] = {
        {0, {1970, 1, 1, 1, 1, 1, 4, 0, 0, 0, 0, 0}},
        {-1, {1969, 4, 12, 1, 365, 31, 3, 23, 59, 59, -1, -1}},
        {951827696789, {2000, 1, 2, 9, 60, 29, 2, 12, 34, 56, 951827696, 951827696789}},
        {1609459200000, {2021, 1, 1, 53, 1, 1, 5, 0, 0, 0, 1609459200, 1609459200000}},
        {1735516800000, {2024, 4, 12, 1, 365, 30, 1, 0, 0, 0, 1735516800, 1735516800000}},
        {1104559200000, {2005, 1, 1, 53, 1, 1, 6, 6, 0, 0, 1104559200, 1104559200000}},
        {1609459199000, {2020, 4, 12, 53, 366, 31, 4, 23, 59, 59, 1609459199, 1609459199000}},
        {1783213323000, {2026, 3, 7, 27, 186, 5, 7, 1, 2, 3, 1783213323, 1783213323000}},
        {-2203891200000, {1900, 1, 3, 9, 60, 1, 4, 0, 0, 0, -2203891200, -2203891200000}},
        {-62162121600000, {0, 1, 2, 9, 60, 29, 2, 0, 0, 0, -62162121600, -62162121600000}},
        {first_millisecond, {-9999, 1, 1, 1, 1, 1, 1, 0, 0, 0, -377705116800, first_millisecond}},
        {last_millisecond, {9999, 4, 12, 52, 365, 31, 5, 23, 59, 59, 253402300799, last_millisecond}},
    };
    for (const auto& day : days) {
        // The index is cast to a CalendarField, so a change in the order of that enum needs the
        // same change in the table.
        for (std::size_t field = 0; field < day.fields.size(); ++field) {
            EXPECT_EQ(calendar_value(static_cast<CalendarField>(field), Timestamp{day.time}), day.fields[field])
                << "field " << field << " at " << day.time;
        }
        // Field 6 is the weekday from Monday as 1 to Sunday as 7, hence 6 and 7 are the weekend.
        const bool weekend = day.fields[6] >= 6;
        EXPECT_EQ(IsWeekend{}.push({{}, {}, Timestamp{day.time}}), weekend) << day.time;
        EXPECT_EQ(IsWeekday{}.push({{}, {}, Timestamp{day.time}}), !weekend) << day.time;
    }
}

TEST(Calendar, HasNoValueOutsideItsYears) {
    constexpr auto limits = std::numeric_limits<std::int64_t>();
    // One millisecond past either end, and the extremes of the type, where careless arithmetic
    // would overflow. Even `unix_millis`, which needs no calendar, has no value there.
    for (const std::int64_t time : {first_millisecond - 1, last_millisecond + 1, limits.min(), limits.max()}) {
        EXPECT_EQ(calendar_value(CalendarField::unix_millis, Timestamp{time}), std::nullopt) << time;
        EXPECT_EQ(IsWeekday{}.push({{}, {}, Timestamp{time}}), std::nullopt) << time;
    }
}

TEST(Calendar, FollowsTheBarAndSavesWhatItRead) {
    const auto hour = over(Calendar{CalendarField::hour}, atoms());
    const auto time = over(CurrentTime{}, atoms());
    const Timestamp extreme{std::numeric_limits<std::int64_t>::max()};
    hour->update({{}, {}, Timestamp{3'600'000}});
    EXPECT_EQ(hour->value(), MaybeReal(1.0));
    EXPECT_EQ(hour->save_state().write(), R"({"reading":1.0,"source":null})");
    // The reading is restored by itself; a `source` that fits nothing does not stop it.
    EXPECT_TRUE(hour->load_state(*parse_json(R"({"reading":2,"source":5})")));
    EXPECT_EQ(hour->value(), MaybeReal(2.0));
    EXPECT_EQ(hour->load_state(5).error().text(), "expected a state object, got 5");
    // A bar without a time clears the reading, so the loaded 2 does not linger.
    hour->update({{}, {}, {}});
    EXPECT_FALSE(hour->value());
    EXPECT_EQ(time->update({{}, {}, extreme}), extreme);  // carried on as it is
    EXPECT_EQ(time->update({{}, {}, {}}), std::nullopt);
}

TEST(Calendar, ChangesWhereAPeriodBegins) {
    const auto weekly = over(Change<double>{}, over(Calendar{CalendarField::week_of_year}, atoms()));
    // 1970 began on a Thursday, so the first Monday is four days on.
    constexpr std::int64_t hour = 3'600'000, monday = 4 * 24 * hour;  // 1970-01-05
    const auto at = [&](std::int64_t time) { return weekly->update({{}, {}, Timestamp{time}}); };
    // The first bar has nothing to be compared with and gives no value, which is different from
    // false.
    EXPECT_EQ(at(monday - hour), std::nullopt);
    EXPECT_EQ(at(monday), true);
    EXPECT_EQ(at(monday + hour), false);
    EXPECT_EQ(at(monday + 7 * 24 * hour), true);
}

}  // namespace
}  // namespace torvex
