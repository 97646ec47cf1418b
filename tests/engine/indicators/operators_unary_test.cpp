#include "every_indicator.h"
#include "indicators/cumulative.h"
#include "indicators/ops/functions.h"
#include "runtime/leaves/constant.h"

namespace torvex {
namespace {

const double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
const std::nullopt_t gap = std::nullopt;

const IndicatorRow operators[] = {
    {"abs", [] { return over(Abs{}, close()); }},         {"sign", [] { return over(Sign{}, close()); }},
    {"sqrt", [] { return over(Sqrt{}, close()); }},       {"tanh", [] { return over(Tanh{}, close()); }},
    {"sigmoid", [] { return over(Sigmoid{}, close()); }}, {"cum_sum", [] { return over(CumSum{}, close()); }},
    {"cum_max", [] { return over(CumMax{}, close()); }},  {"cum_min", [] { return over(CumMin{}, close()); }},
};
INSTANTIATE_TEST_SUITE_P(UnaryOperators, EveryIndicator, testing::ValuesIn(operators), row_name);

TEST(Pointwise, GivesNothingOutsideTheDomain) {
    EXPECT_EQ(outputs_of(Abs{})({-2, -0.0, nan, -infinity, gap}), "2 0 NaN inf -");
    EXPECT_EQ(outputs_of(Sign{})({-2, -0.0, 7, nan, -infinity}), "-1 0 1 - -1");
    EXPECT_EQ(outputs_of(Sqrt{})({4, -1, -0.0, nan, infinity}), "2 - -0 - inf");
    EXPECT_EQ(outputs_of(Tanh{})({0, 20, -infinity, nan}), "0 1 -1 -");
    EXPECT_EQ(outputs_of(Sigmoid{})({0, -1000, 1000, -infinity, nan}), "0.5 0 1 0 -");
}

TEST(Pointwise, IsReadyWithItsSource) {
    EXPECT_EQ(over(Abs{}, Chain<Atom, double>(Value<Atom>(3)))->readiness().warm_up_bars, 0);
}

TEST(Cumulative, PassesOverWhatIsNoNumber) {
    EXPECT_EQ(outputs_of(CumSum{})({-0.0, 1, gap, nan, infinity, 2}), "0 1 - NaN inf 3");
    EXPECT_EQ(outputs_of(CumMax{})({nan, 3, nan, 1, gap, 5}), "NaN 3 3 3 - 5");
    EXPECT_EQ(outputs_of(CumMin{})({3, nan, 5, 1, 2}), "3 3 3 1 1");
    EXPECT_EQ(outputs_of(CumMax{})({0.0, -0.0}), "0 -0");
}

TEST(Cumulative, KeepsItsValueInAGap) {
    const auto sum = make_operator(CumSum{});
    sum->push(2);
    EXPECT_FALSE(sum->push(gap));
    EXPECT_EQ(sum->value(), 2);
}

}  // namespace
}  // namespace torvex
