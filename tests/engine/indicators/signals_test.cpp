#include "every_indicator.h"
#include "indicators/change.h"
#include "indicators/crossing.h"

namespace torvex {
namespace {

const double nan = std::numeric_limits<double>::quiet_NaN();
const std::nullopt_t gap = std::nullopt;

Chain<Atom, bool> is_rising() { return over(CrossesAbove{}, close(), field(BarField::open)); }

const IndicatorRow signals[] = {
    {"change_of_a_real", [] { return over(Change<double>{}, close()); }},
    {"change_of_a_signal", [] { return over(Change<bool>{}, is_rising()); }},
    {"became_true", [] { return over(BecameTrue{}, is_rising()); }},
    {"became_false", [] { return over(BecameFalse{}, is_rising()); }},
    {"crossing", is_rising},
};
INSTANTIATE_TEST_SUITE_P(Signals, EveryIndicator, testing::ValuesIn(signals), row_name);

TEST(Change, ForgetsTheBarBeforeAGap) {
    EXPECT_EQ(outputs_of(Change<double>{})({1, 1, 2, gap, 2, 3, nan, nan}), "- 0 1 - - 1 1 1");
    EXPECT_EQ(outputs_of(Change<bool>{})({true, gap, true, true, false}), "- - - 0 1");
    EXPECT_EQ(outputs_of(BecameTrue{})({false, true, true, false, true}), "- 1 0 0 1");
    EXPECT_EQ(outputs_of(BecameFalse{})({false, true, true, false, true}), "- 0 0 1 0");
}

TEST(CrossesAbove, FiresOnceForEachCrossing) {
    EXPECT_EQ(outputs_of(CrossesAbove{})({1, 3, 3, 1, 3}, {2, 2, 2, 2, 2}), "- 1 0 0 1");
    EXPECT_EQ(outputs_of(CrossesAbove{})({1, 3, gap, 3, 1, 3}, {2, 2, 2, 2, 2, 2}), "- 1 - - 0 1");
    EXPECT_EQ(outputs_of(CrossesAbove{})({3, nan, 3}, {2, 2, 2}), "- 0 1");
}

TEST(CrossesAbove, MustClearTheTolerance) {
    const CrossesAbove by_half{Tolerance::of(0.5)};
    EXPECT_EQ(outputs_of(by_half)({0, 1.5, 1.5000001}, {1, 1, 1}), "- 0 1");
    EXPECT_EQ(outputs_of(CrossesAbove{})({0, 1e6 + 0.0005, 1e6 + 0.002}, {1e6, 1e6, 1e6}), "- 0 1");
    // Beside an infinite value the relative part is no number, or no limit.
    const double infinity = std::numeric_limits<double>::infinity();
    EXPECT_EQ(outputs_of(by_half)({0, infinity}, {1, 1}), "- 1");
    EXPECT_EQ(outputs_of(CrossesAbove{})({0, infinity}, {1, 1}), "- 0");
}

TEST(CrossesAbove, BelongsToOneTolerance) {
    const auto crossing = [](std::optional<double> epsilon) {
        const Chain<double, double> price = Identity<double>();
        return over(CrossesAbove{Tolerance::of(epsilon)}, price, price);
    };
    const Json saved = crossing(0.5)->save_state();
    EXPECT_TRUE(crossing(0.5)->load_state(saved));
    EXPECT_EQ(
        crossing({})->load_state(saved).error().text(),
        R"(field `tolerance`: state was saved with {"abs":0.5,"rel":0.0} but this run is configured with )"
        R"({"abs":1e-12,"rel":1e-9} — resuming continues the same strategy, so the document must not )"
        "have changed");
}

}  // namespace
}  // namespace torvex
