#include "evaluation/newest_bar.h"

#include <gtest/gtest.h>

namespace torvex {
namespace {

// An order by an old bar can't be taken back. What comes in ordinary work is told of nowhere.
TEST(NewestBar, IsToldFromOthers) {
    constexpr double hour = 3'600'000, day = 24 * hour;
    const struct {
        const char* what;
        double age, step;  // since it began, and from the one before it
        const char* tells;
    } cases[] = {
        {"a day that has just ended", day + hour / 12, day, ""},
        {"an hour, minutes later", hour * 1.2, hour, ""},
        {"a minute", 61'000, 60'000, ""},
        {"February after January", 28 * day, 31 * day, ""},
        {"a day that has just begun", hour / 12, day, "it isn't over yet"},
        {"a day after a hole", day + hour, 19 * day, "some in between are missing"},
        {"a day of last month", 30 * day, day, "newer ones are missing"},
        {"a day of last year", 300 * day, day, "can only trade the newest bar"},
        {"a day to come", -9 * day, day, "begins in 9 days"},
    };
    for (const auto& [what, age, step, tells] : cases) {
        SCOPED_TRACE(what);
        const std::int64_t now = 1'800'000'000'000, opened = now - static_cast<std::int64_t>(age);
        const NewestBar bar{opened, now, opened - static_cast<std::int64_t>(step)};
        const Status checked = bar.check();
        const std::string told = !checked               ? checked.error().text()
                                 : bar.doubts().empty() ? ""
                                                        : bar.doubts()[0];
        EXPECT_EQ(told.empty(), std::string_view(tells).empty()) << told;
        EXPECT_TRUE(told.contains(tells)) << told;
    }
}

}  // namespace
}  // namespace torvex
