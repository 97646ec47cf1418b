#include "strategies/patience.h"

#include "indicators/makers.h"
#include "rules.h"
#include "runtime/leaves/pick.h"

namespace torvex {
namespace {

constexpr std::size_t hours = 24;

Source close_in(const char* cadence) {
    return over<Snapshot>(make::field(BarField::close), Pick::matching({btc, StreamId(cadence)}));
}

// Bars of hours, the last of each day with that of the day.
Snapshot hour(std::size_t number) {
    Snapshot bar;
    bar.push(btc, StreamId("1h"), {flat(10), {}, {}});
    if (number % hours == hours - 1) bar.push(btc, StreamId("1d"), {flat(10), {}, {}});
    return bar;
}

// An average of 3 is stable after 13 bars.
TEST(Patience, IsForTheBarsOfWhatEachRuleReads) {
    const auto ema = [](Source source) { return over(make::ema(3), std::move(source)); };
    const auto held = [](Source source) { return over(make::latch(), std::move(source)); };
    const Source hourly = close_in("1h"), daily = close_in("1d");
    const auto stable = [](const Source& rule) { return rule->readiness().stable_bars(); };
    const std::uint64_t settled = stable(ema(hourly));
    const struct {
        const char* name;
        std::vector<Source> rules;
        std::size_t hours_to_wait;
    } rows[] = {
        {"hours", {ema(hourly)}, settled},
        {"days", {ema(daily)}, settled * hours},
        {"both in rules of their own", {ema(hourly), ema(daily)}, settled * hours},
        {"days that are held beside hours", {over(make::sub(), held(ema(daily)), hourly)}, settled * hours},
        {"hours beside one day", {over(make::sub(), ema(hourly), daily)}, hours},
        {"what both give together", {ema(over(make::sub(), hourly, daily))}, settled * hours},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        Patience patience;
        for (const Source& rule : row.rules) patience.add(rule);
        std::size_t waited = 0;
        for (; !patience.is_over() && waited < 1000; ++waited) {
            patience.take(hour(waited));
            Patience resumed = patience;
            resumed.clear();
            ASSERT_TRUE(resumed.load(patience.save()));
            patience = resumed;
        }
        EXPECT_EQ(waited, row.hours_to_wait);
    }
}

}  // namespace
}  // namespace torvex
