/*
 * Pins how intervals, dates and date-times are read from text, with the exact words of each
 * refusal, and where the bar that holds a given time begins. The cases are tables of an input and
 * its outcome. Relative dates count from a fixed day and not from the clock, so the outcomes stay
 * the same.
 */
#include "sources/wanted.h"

#include <gtest/gtest.h>

#include "sources/times.h"

namespace torvex {
namespace {

using Unit = Frequency::Unit;
using std::chrono::days;
using std::chrono::sys_days;

// The day after a leap day, so yesterday must be 29 February.
constexpr sys_days kToday = std::chrono::year(2024) / 3 / 1;

TEST(Intervals, AreANumberAndAUnit) {
    // Blanks around a token, a plus sign and leading zeros are accepted, and a missing number
    // means one. The case of the unit matters, as m is a minute and M a month.
    const std::pair<const char*, Frequency> rows[] = {{" 4h ", {Unit::hour, 4}},
                                                      {"h", {Unit::hour, 1}},
                                                      {"M", {Unit::month, 1}},
                                                      {"+2d", {Unit::day, 2}},
                                                      {"05m", {Unit::minute, 5}}};
    for (const auto& [token, interval] : rows) EXPECT_EQ(parse_interval(token), interval) << token;
    // The order of the checks shows in the reasons: x1é is told of its unit although x1 is no
    // number, while 0x is told of its zero and not of its unit. The unit is a whole character, so
    // é is not cut into bytes. 4294967296 is 2^32, one more than 32 bits hold.
    const std::pair<const char*, const char*> refused[] = {
        {"", "interval token is empty"},
        {"1H", "interval \"1H\": unknown unit \"H\""},
        {"x1é", "interval \"x1é\": unknown unit \"é\""},
        {"0x", "interval \"0x\": multiplier must be positive"},
        {"-2d", "invalid interval \"-2d\""},
        {"4 h", "invalid interval \"4 h\""},
        {"4294967296m", "invalid interval \"4294967296m\""}};
    for (const auto& [token, reason] : refused) EXPECT_EQ(parse_interval(token).error().text(), reason);
}

TEST(Dates, AreDaysOfTheCalendarOrCountedFromToday) {
    // When the year comes last the day comes first: 1-2-2024 is 1 February.
    const std::pair<const char*, sys_days> rows[] = {{" TODAY ", kToday},
                                                     {"Yesterday", kToday - days(1)},
                                                     {"30d ago", kToday - days(30)},
                                                     {"30dago", kToday - days(30)},
                                                     {" 2 W AGO", kToday - days(14)},
                                                     {"2024-1-5", std::chrono::year(2024) / 1 / 5},
                                                     {"2024-001-0005", std::chrono::year(2024) / 1 / 5},
                                                     {"1-2-2024", std::chrono::year(2024) / 2 / 1},
                                                     {"0000-02-29", std::chrono::year(0) / 2 / 29}};
    for (const auto& [token, day] : rows) EXPECT_EQ(parse_date(token, kToday), day) << token;
    // 4294967295 fits into 32 bits but seven times as much does not, so turning weeks into days
    // must not wrap round to a valid date.
    for (const char* token : {"", "now", "2023-02-29", "2024-13-01", "24-01-05", "2024/01/05", "2024-01",
                              "2024-01-05-1", "2024-01-", "2024-+1-05", "0d ago", "3 days ago", "3h ago",
                              "-3d ago", "ago", "9999999d ago", "4294967295w ago"}) {
        EXPECT_EQ(parse_date(token, kToday).error().text(), "invalid date \"" + std::string(token) + "\"");
    }
}

TEST(DateTimes, AreReadPartByPart) {
    EXPECT_EQ(parse_date_time("2023-01-01 00:05:00"), 1'672'531'500'000);
    // Unlike the dates above, blanks at the end are refused, and each part needs its full number
    // of digits.
    const std::pair<const char*, const char*> refused[] = {
        {"2023-01-01T00:05:00", "a character literal was not valid"},
        {"2023-01-01", "a character literal was not valid"},
        {"2023-13-01 00:00:00", "the 'month' component could not be parsed"},
        {"23-01-01 00:00:00", "the 'year' component could not be parsed"},
        {"2023-01-01 00:00:0", "the 'second' component could not be parsed"},
        {"2023-02-30 00:00:00", "day was not in range"},
        {"2023-01-01 00:05:00 ", "unexpected trailing characters; the end of input was expected"}};
    for (const auto& [text, reason] : refused) EXPECT_EQ(parse_date_time(text).error().text(), reason) << text;
}

// Milliseconds since 1970 in UTC, the unit in which bar_start takes and gives times.
std::int64_t at(std::chrono::year_month_day day, int hour = 0) {
    return std::chrono::milliseconds(sys_days(day).time_since_epoch() + std::chrono::hours(hour)).count();
}

TEST(Bars, BeginOnTheCalendarOrAreCountedFrom1970) {
    using namespace std::chrono;
    // One week begins on its Monday and one month on its first day. Several are counted from 1
    // January 1970, with 30 days to a month: 18 January 2024 is day 19740, which is 329 times 60,
    // and 10 March is 52 days later. Times before 1970 round down, so -1 belongs to the bar at
    // -60000 and not to the one at 0.
    const struct {
        std::int64_t time;
        Frequency interval;
        std::int64_t start;
    } rows[] = {
        {at(2024y / 6 / 19, 12), {Unit::week, 1}, at(2024y / 6 / 17)},
        {at(2024y / 6 / 16, 23), {Unit::week, 1}, at(2024y / 6 / 10)},
        {at(1970y / 1 / 20, 5), {Unit::week, 2}, at(1970y / 1 / 15)},
        {at(2024y / 2 / 29, 23), {Unit::month, 1}, at(2024y / 2 / 1)},
        {at(2024y / 3 / 10), {Unit::month, 2}, at(2024y / 1 / 18)},
        {-1, {Unit::minute, 1}, -60'000},
        {-60'000, {Unit::minute, 1}, -60'000},
    };
    for (const auto& [time, interval, start] : rows)
        EXPECT_EQ(bar_start(time, interval), start) << interval.as_token();
}

}  // namespace
}  // namespace torvex
