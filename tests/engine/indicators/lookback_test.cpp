#include "indicators/lookback.h"

#include "every_indicator.h"
#include "indicators/cumulative.h"
#include "indicators/extremes.h"

namespace torvex {
namespace {

const std::nullopt_t gap = std::nullopt;

const IndicatorRow lookbacks[] = {
    {"lag", [] { return over(Lag(3), close()); }},
    {"diff", [] { return over(Diff(1), close()); }},
    {"ratio", [] { return over(Ratio(7), close()); }},
    {"roc", [] { return over(Roc(9), close()); }},
    {"rolling_max", [] { return over(RollingMax(9), close()); }},
    {"rolling_min", [] { return over(RollingMin(20), close()); }},
    {"bars_since_high", [] { return over(BarsSinceHigh(9), close()); }},
    {"bars_since_low", [] { return over(BarsSinceLow(20), close()); }},
    {"cum_sum", [] { return over(CumSum{}, close()); }},
    {"cum_max", [] { return over(CumMax{}, close()); }},
    {"cum_min", [] { return over(CumMin{}, close()); }},
};
INSTANTIATE_TEST_SUITE_P(Lookbacks, EveryIndicator, testing::ValuesIn(lookbacks), row_name);

TEST(Lookback, ComparesWithTheValueSomeBarsAgo) {
    EXPECT_EQ(outputs_of(Lag(2))({10, 11, 12, 13}), "- - 10 11");
    EXPECT_EQ(outputs_of(Diff(2))({10, 11, 13, 16}), "- - 3 5");
    EXPECT_EQ(outputs_of(Ratio(1))({2, 3, 0, 5}), "- 1.5 0 -");
    EXPECT_EQ(outputs_of(Roc(1))({0.1, 0.3, -0.0, 1}), "- 200 -100 -");
    EXPECT_EQ(outputs_of(Ratio(1))({nan, 1, infinity}), "- NaN inf");
}

TEST(Lookback, CountsTheBarsOfAGap) {
    EXPECT_EQ(outputs_of(Lag(2))({1, 2, 3, gap, 5, 6, 7}), "- - 1 - 3 - 5");
    EXPECT_EQ(outputs_of(Diff(1))({1, 2, gap, 4, 5}), "- 1 - - 1");
}

TEST(Lookback, BelongsToOnePeriod) {
    auto chain = over(Lag(3), Chain<double, double>(Identity<double>()));
    for (const double x : {1.0, 2.0, 3.0, 4.0}) chain->update(x);
    const Json saved = chain->save_state();
    EXPECT_EQ(saved.write(), R"({"buffer":[2.0,3.0,4.0],"period":3,"source":null,"value":1.0})");

    const auto other = over(Lag(4), Chain<double, double>(Identity<double>()));
    EXPECT_EQ(
        other->load_state(saved).error().text(),
        "field `period`: state was saved with 3 but this run is configured with 4 — resuming continues the "
        "same strategy, so the document must not have changed");
    EXPECT_THROW(Lag(0), InvariantFailure);
}

TEST(RollingExtreme, CountsValuesAndNotBars) {
    EXPECT_EQ(outputs_of(RollingMax(3))({1, 3, 2, 5, 4, 1}), "- - 3 5 5 5");
    EXPECT_EQ(outputs_of(RollingMin(3))({1, 3, 2, 5, 4, 1}), "- - 1 2 2 1");
    EXPECT_EQ(outputs_of(RollingMax(2))({4, gap, 3, gap, 1}), "- - 4 - 3");
    EXPECT_EQ(outputs_of(BarsSinceHigh(2))({1, gap, 0}), "- - 1");
}

TEST(RollingExtreme, PassesOverNaN) {
    EXPECT_EQ(outputs_of(RollingMax(3))({5, nan, 7, 1, 2}), "- - 7 7 7");
    EXPECT_EQ(outputs_of(RollingMin(2))({5, nan, nan, 6}), "- 5 NaN 6");
    EXPECT_EQ(outputs_of(BarsSinceHigh(3))({1, nan, 0, 0}), "- - 2 0");
}

TEST(RollingExtreme, TakesTheNewestOfEquals) {
    EXPECT_EQ(outputs_of(BarsSinceHigh(3))({5, 3, 4, 6, 6, 2}), "- - 2 0 0 1");
    EXPECT_EQ(outputs_of(BarsSinceLow(3))({5, 3, 4, 2, 2, 7}), "- - 1 0 0 1");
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
