#include "every_indicator.h"
#include "indicators/aroon.h"
#include "indicators/cci.h"
#include "indicators/makers.h"
#include "indicators/rsi.h"
#include "indicators/stochastic.h"
#include "indicators/williams_r.h"
#include "runtime/component.h"

namespace torvex {
namespace {

const IndicatorRow oscillators[] = {
    {"rsi", [] { return over(Rsi(5), close()); }},
    {"stochastic", [] { return over(Stochastic(5), close()); }},
    {"stoch_rsi", [] { return over(make::stoch_rsi(4, 5), close()); }},
    {"williams_r", [] { return over(WilliamsR(5), bars()); }},
    {"cci", [] { return over(Cci(5), close()); }},
    {"aroon", [] { return over(Aroon(5), bars()); }},
};
INSTANTIATE_TEST_SUITE_P(Oscillators, EveryIndicator, testing::ValuesIn(oscillators), row_name);

using Reals = std::vector<double>;
using Candles = std::vector<std::optional<Candle>>;

Candle bar(double high, double low, double close) { return {close, high, low, close, 1.0}; }

// The values of a chain over bars; NaN where it has none.
Reals values(const Chain<Atom, double>& chain, const Candles& bars) {
    Reals values;
    for (const auto& bar : bars) values.push_back(chain->update(Atom{bar, {}, {}}).value_or(none));
    return values;
}

// The expected values are those of the last bars; on the bars before there is nothing.
void expect_values(const Reals& values, const Reals& expected) {
    ASSERT_GE(values.size(), expected.size());
    const std::size_t warm_up = values.size() - expected.size();
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (i < warm_up || std::isnan(expected[i - warm_up])) {
            EXPECT_TRUE(std::isnan(values[i])) << "on bar " << i << ": " << values[i];
        } else {
            EXPECT_NEAR(values[i], expected[i - warm_up], 1e-6) << "on bar " << i;
        }
    }
}

TEST(Oscillators, AgreeWithAnIndependentSource) {
    // From pandas, with its own rolling windows and exponential means.
    const Reals prices{44.34, 44.09, 44.15, 43.61, 44.33, 44.83, 45.10, 45.42,
                       45.84, 46.08, 45.89, 46.03, 45.61, 46.28, 46.28, 46.00};
    Candles candles;
    for (std::size_t i = 0; i < prices.size(); ++i) {
        const double above = 0.1 * static_cast<double>(i % 4), below = 0.1 * static_cast<double>(i % 3);
        candles.push_back(bar(prices[i] + above, prices[i] - below, prices[i]));
    }
    const auto aroon = [](std::size_t line) { return over(Component{line}, over(Aroon(5), bars())); };

    expect_values(values(over(Rsi(5), close()), candles),
                  {61.835749, 67.185877, 72.828891, 78.807947, 81.686468, 72.007551, 74.761893, 54.611202,
                   70.47804, 70.47804, 57.38002});
    expect_values(values(over(Stochastic(5), close()), candles),
                  {0.986301, 1.0, 1.0, 1.0, 1.0, 1.0, 0.806122, 0.924242, 0.0, 1.0, 1.0, 0.58209});
    expect_values(values(over(Stochastic(4), over(Rsi(5), close())), candles),
                  {1.0, 1.0, 0.0, 0.284571, 0.0, 0.787409, 0.787409, 0.174503});
    expect_values(values(over(Cci(5), close()), candles),
                  {74.146982, 138.447972, 103.386809, 92.296512, 116.603295, 103.096179, 45.977011, 66.816817,
                   -141.414141, 110.380117, 81.467662, -13.888889});
    expect_values(values(over(WilliamsR(5), bars()), candles),
                  {-2.702703, -7.575758, -11.83432, -14.218009, 0.0, -6.451613, -26.851852, -29.70297, -100.0,
                   -12.987013, -22.988506, -55.172414});
    expect_values(values(aroon(0), candles), {100, 100, 100, 100, 100, 80, 100, 80, 100, 100, 80});
    expect_values(values(aroon(1), candles), {60, 40, 20, 0, 0, 0, 0, 0, 80, 60, 40});
    expect_values(values(aroon(2), candles), {40, 60, 80, 100, 100, 80, 100, 80, 20, 40, 40});
}

TEST(Rsi, IsAtItsTopWithoutLosses) {
    expect_values(values_over(Rsi(3), {5, 5, 5, 5, 5}), {100, 100});
    expect_values(values_over(Rsi(3), {1, 2, 3, 4, 5}), {100, 100});
    expect_values(values_over(Rsi(3), {5, 4, 3, 2, 1}), {0, 0});
}

TEST(Rsi, SeesNoMovementToAndFromAPriceThatIsNotFinite) {
    expect_values(values_over(Rsi(3), {10, 11, 12, none, 12, 13}), {100, 100, 100});
    const double before = 200.0 / 3.0, after = 4300.0 / 51.0;
    for (const double price : {none, infinity, -infinity}) {
        expect_values(values_over(Rsi(3), {10, 11, 12, 11, price, 12, 13}), {before, before, before, after});
    }
}

TEST(Stochastic, ReadsZeroInAFlatWindow) {
    expect_values(values_over(Stochastic(3), {5, 5, 5, 5}), {0, 0});
    expect_values(values_over(Stochastic(2), {1, 3, 3, 2}), {1, 0, 0});
    expect_values(values_over(Stochastic(2), {0.3, 0.1 + 0.2, 0.3}), {0, 0});
}

TEST(WilliamsR, ComparesTheCloseWithTheRangeAsItIs) {
    const Reals readings = values(over(WilliamsR(3), bars()),
                                  {bar(10, 5, 7), bar(12, 6, 11), bar(11, 4, 5), bar(13, 9, 13), bar(9, 8, 8)});
    expect_values(readings, {-87.5, 0.0, -500.0 / 9.0});
    EXPECT_TRUE(std::signbit(readings[3]));  // -0.0 at the top
    expect_values(values(over(WilliamsR(1), bars()), {bar(5, 5, 5), bar(10, 5, 12), bar(5, 10, 12)}),
                  {0, 40, -140});
}

TEST(Cci, HasExactlyNoDeviationInAFlatWindow) {
    EXPECT_EQ(values_over(Cci(3), {1, 2, 3})[2], 100.00000000000001);
    // The running sum of the last windows still carries the rounding of what has left them.
    const Reals readings = values_over(Cci(3), {0.1, 1e9, 0.3, 0.7, 0.7, 0.7, none, 1, 2, 3});
    EXPECT_EQ(readings[5], 0.0);
    expect_values(Reals(readings.begin() + 5, readings.end()), {0, none, none, none, 100});
}

TEST(Aroon, CountsFromTheNewestOfEqualExtremes) {
    const auto aroon = over(Aroon(2), bars());
    const auto lines = [&](const Candle& bar) {
        const auto lines = aroon->update(Atom{bar, {}, {}});
        return lines ? Reals{(*lines)[0], (*lines)[1], (*lines)[2]} : Reals{};
    };
    EXPECT_EQ(lines(bar(5, 1, 3)), Reals{});
    EXPECT_EQ(lines(bar(3, 2, 3)), Reals{});
    EXPECT_EQ(lines(bar(5, 1, 3)), (Reals{100, 100, 0}));
    EXPECT_EQ(lines(bar(4, 3, 3)), (Reals{50, 50, 0}));
    EXPECT_THROW(Aroon(std::numeric_limits<std::uint64_t>::max()), std::bad_alloc);
}

TEST(Oscillators, DifferInWhatABarWithoutACandleLeaves) {
    const Candles candles{bar(10, 8, 9), bar(12, 6, 11), std::nullopt, bar(11, 7, 8)};
    const struct {
        Chain<Atom, double> chain;
        bool keeps_value;
        Reals values;
    } rows[] = {
        {over(Rsi(1), close()), false, {100, none, 0}},
        {over(Cci(2), close()), false, {200.0 / 3.0, none, -200.0 / 3.0}},
        {over(Stochastic(2), close()), false, {1, none, 0}},
        {over(WilliamsR(2), bars()), true, {-50.0 / 3.0, none, -200.0 / 3.0}},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(row.chain->readiness().warm_up_bars, 2u);
        expect_values(values(row.chain, Candles(candles.begin(), candles.begin() + 3)),
                      {row.values[0], row.values[1]});
        EXPECT_EQ(row.chain->value().has_value(), row.keeps_value);
        expect_values(values(row.chain, {candles[3]}), {row.values[2]});
    }
    const auto aroon = over(Aroon(1), bars());
    for (const auto& candle : candles) aroon->update(Atom{candle, {}, {}});
    EXPECT_FALSE(aroon->update(Atom{}));
    EXPECT_TRUE(aroon->value());
}

TEST(Oscillators, CountTheBarsOfEveryStage) {
    const auto counts = [](const auto& chain) {
        const Readiness readiness = chain->readiness();
        return std::pair(readiness.warm_up_bars, readiness.unstable_bars);
    };
    using Counts = std::pair<std::uint64_t, std::uint64_t>;
    EXPECT_EQ(counts(over(Rsi(14), close())), Counts(15, 94));
    EXPECT_EQ(counts(over(Stochastic(14), over(Rsi(14), close()))), Counts(28, 94));
    EXPECT_EQ(counts(over(Cci(14), over(Rsi(14), close()))), Counts(28, 94));
    EXPECT_EQ(counts(over(Aroon(14), bars())), Counts(15, 0));
}

TEST(Oscillators, NameTheStageWhosePeriodChanged) {
    const auto chain = [](std::uint64_t rsi, std::uint64_t stochastic) {
        return over(Stochastic(stochastic), over(Rsi(rsi), Chain<double, double>(Identity<double>())));
    };
    const auto refusal = [](const auto& chain, const Json& state) {
        const std::string text = chain->load_state(state).error().text();
        return text.substr(0, text.find(" but"));
    };
    EXPECT_EQ(refusal(chain(14, 14), chain(20, 14)->save_state()),
              "field `source` > field `gain`: state was saved at period 20");
    EXPECT_EQ(refusal(chain(14, 14), chain(14, 20)->save_state()), "field `min`: state was saved at period 20");
    EXPECT_EQ(refusal(over(Aroon(14), bars()), over(Aroon(20), bars())->save_state()),
              "field `period`: state was saved with 20");
}

}  // namespace
}  // namespace torvex
