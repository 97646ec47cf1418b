/*
 * Folds single values and whole bars, given in any order, into hourly rows sorted by time. One
 * column keeps the latest value of its hour and the other adds them up, where a time that is sent
 * twice counts once. The window includes its start and excludes its end.
 */
#include "sources/fold.h"

#include <cmath>
#include <gtest/gtest.h>

namespace torvex {
namespace {

constexpr std::int64_t kHour = 3'600'000;
constexpr std::string_view kNames[] = {"level", "sum"};

BarFold hourly(std::int64_t since, std::int64_t until) {
    return BarFold({Frequency::Unit::hour, 1}, since, until, kNames, "sum");
}

TEST(AFold, KeepsTheLatestLevelAndTheWholeSum) {
    BarFold fold = hourly(0, 10 * kHour);
    fold.add(kHour + 50, 0, 2.0);
    fold.add(kHour + 10, 0, 1.0);
    // At equal times the value added last wins, so 3.0 replaces 2.0.
    fold.add(kHour + 50, 0, 3.0);
    // Three distinct times of 0.5 give 1.5, not 2.5.
    for (const int time : {30, 10, 20, 10, 30}) fold.add(kHour + time, 1, 0.5);  // two are sent again
    // The 1.0 that follows does not mend the sum, which stays NaN for this hour.
    fold.add(2 * kHour, 1, std::nan(""));
    fold.add(2 * kHour + 1, 1, 1.0);
    const Series series = std::move(fold).finish();
    EXPECT_EQ(series.times, (std::vector{kHour, 2 * kHour}));
    EXPECT_TRUE(series.candles.empty());
    EXPECT_EQ(series.columns[0].values[0], 3.0);
    EXPECT_EQ(series.columns[1].values[0], 1.5);
    EXPECT_TRUE(std::isnan(series.columns[0].values[1]) && std::isnan(series.columns[1].values[1]));
}

TEST(AFold, TakesBarsInAnyOrderWithinItsWindow) {
    BarFold fold = hourly(kHour / 2, 4 * kHour);
    const Candle first{1, 1, 1, 1, 1}, second{2, 2, 2, 2, 2};
    // The last two times lie just outside the window. The second is inside, and its row begins at
    // 0, before the window does.
    for (const std::int64_t time : {3 * kHour, kHour / 2, kHour / 2 - 1, 4 * kHour}) fold.add(time, first);
    fold.add(3 * kHour + 1, second);
    fold.add(2 * kHour, 0, 5.0);
    const Series series = std::move(fold).finish();
    EXPECT_EQ(series.times, (std::vector<std::int64_t>{0, 2 * kHour, 3 * kHour}));
    EXPECT_EQ(series.candles[0].close, 1.0);
    EXPECT_TRUE(std::isnan(series.candles[1].close));
    EXPECT_EQ(series.candles[2].close, 2.0);
    EXPECT_EQ(series.columns[0].values[1], 5.0);

    EXPECT_TRUE(hourly(0, 0).finish().times.empty());
}

}  // namespace
}  // namespace torvex
