#include "every_indicator.h"
#include "indicators/breakout.h"
#include "indicators/pair_spread.h"
#include "indicators/recipes.h"
#include "indicators/sizing.h"
#include "indicators/sma.h"
#include "runtime/component.h"
#include "runtime/leaves/constant.h"

namespace torvex {
namespace {

Chain<Atom, double> level(double value) { return Value<Atom>(value); }

const IndicatorRow composites[] = {
    {"clamp", [] { return clamp(close(), level(99.0), over(Sma(5), close())); }},
};
INSTANTIATE_TEST_SUITE_P(Composites, EveryIndicator, testing::ValuesIn(composites), row_name);

TEST(Clamp, HoldsASeriesInItsBand) {
    const auto clamped = [](double x, double lower, double upper) {
        auto chain =
            clamp<Chain<double, double>>(Identity<double>(), Value<double>(lower), Value<double>(upper));
        return *chain->update(x);
    };
    EXPECT_EQ(clamped(-0.5, 0, 1), 0);
    EXPECT_EQ(clamped(0.3, 0, 1), 0.3);
    EXPECT_EQ(clamped(2, 0, 1), 1);
    EXPECT_EQ(clamped(3, 5, 1), 1);
    EXPECT_EQ(clamped(std::nan(""), 0, 1), 0);
}

// --- over snapshots ---------------------------------------------------------------------------------------

Snapshot bar(double high, double low, double close) {
    return Snapshot::of_atom({Candle{close, high, low, close, 1.0}, {}, {}});
}
Snapshot bar(double close) { return bar(close, close, close); }

template <class Out>
std::string outputs_over(Chain<Snapshot, Out>& chain, const std::vector<Snapshot>& bars) {
    std::vector<std::string> outputs;
    for (const Snapshot& snapshot : bars) {
        const Maybe<Out> output = chain->update(snapshot);
        outputs.push_back(output ? plain(*output) : "-");
    }
    return joined(outputs, " ");
}

const Chain<Snapshot, Atom> only = Pick();

TEST(AtrRisk, SizesAStopByTheAverageTrueRange) {
    auto size = *atr_risk(only, 3, 0.01, 2.0);
    EXPECT_EQ(outputs_over(size, {bar(10, 8, 9), bar(11, 9, 10), bar(12, 10, 11)}), "- - 0.0275");
    EXPECT_NEAR(*size->update(bar(12, 11, 11.5)), 11.5 * 0.005 / (5.0 / 3.0), 1e-15);
    EXPECT_FALSE(size->update(Snapshot()));

    const Readiness readiness = (*atr_risk(only, 14, 0.01, 2.0))->readiness();
    EXPECT_EQ(readiness.warm_up_bars, 14u);
    EXPECT_EQ(readiness.unstable_bars, 94u);

    EXPECT_EQ(atr_risk(only, 14, std::nan(""), 2.0).error().text(), "risk_frac must be > 0");
    EXPECT_EQ(atr_risk(only, 14, 0.01, -1.0).error().text(), "atr_multiple must be > 0");
}

TEST(VolTarget, DividesByTheRealisedVolatility) {
    auto size = *vol_target(only, 0.2, 2, 4.0);
    EXPECT_FALSE(size->update(bar(100)));
    EXPECT_FALSE(size->update(bar(110)));
    const double first = std::log(1.1), second = std::log(0.9);
    EXPECT_NEAR(*size->update(bar(99)), 0.2 / ((first - second) / 2 * 2), 1e-12);
    EXPECT_EQ(size->readiness().warm_up_bars, 3u);

    EXPECT_EQ(vol_target(only, 0.0, 2, 4.0).error().text(), "target_annualized_vol must be > 0");
    EXPECT_EQ(vol_target(only, 0.2, 2, std::nan("")).error().text(), "bars_per_year must be > 0");
}

TEST(VolTarget, HasNoSizeForAMarketWithoutVolatility) {
    auto size = *vol_target(only, 0.2, 3, 525'600.0);
    for (const double price : {100.0, 101.7, 99.1, 100.3}) size->update(bar(price));
    EXPECT_TRUE(size->value());
    for (int i = 0; i < 3; ++i) size->update(bar(100.3));
    EXPECT_FALSE(size->value()) << "the returns are all 0";
    double price = 100.3;
    for (int i = 0; i < 200; ++i) {
        size->update(bar(price *= 1.01));
        EXPECT_TRUE(i < 3 || !size->value()) << "the returns differ by rounding";
    }
}

TEST(VolTarget, ContinuesFromItsSavedState) {
    auto size = *vol_target(only, 0.2, 3, 252.0), resumed = size;
    EXPECT_EQ(
        size->save_state().write(),
        R"({"lhs":null,"rhs":{"lhs":{"source":{"buffer":[],"period":1,"source":{"base":2.718281828459045,)"
        R"("source":{"source":null},"value":null},"value":null},"stats":{"period":3,"sum":0.0,"window":[]},)"
        R"("value":null},"rhs":null}})");
    for (const double price : {100.0, 101.7, 99.1, 100.3}) size->update(bar(price));
    ASSERT_TRUE(resumed->load_state(size->save_state()));
    EXPECT_EQ(resumed->update(bar(101.0)), size->update(bar(101.0)));
}

TEST(PairSpread, IsLeftMinusRightWhereBothHaveAPrice) {
    Snapshot both, one;
    both.push(Symbol("B"), {}, {Candle{0, 0, 0, 100, 0}, {}, {}});
    one = both;
    both.push(Symbol("A"), {}, {Candle{0, 0, 0, 105, 0}, {}, {}});
    auto spread = pair_spread(Symbol("A"), Symbol("B"));
    EXPECT_EQ(outputs_over(spread, {both, one, both}), "5 - 5");
    EXPECT_EQ(spread->save_state().write(),
              R"({"lhs":{"reading":105.0,"source":null},"reading":5.0,"rhs":{"reading":100.0,"source":null}})");
}

// Steps both signals of a breakout side by side, as a strategy does.
std::vector<std::string> signals_over(Breakout& breakout, const std::vector<Snapshot>& bars) {
    std::vector<std::string> signals;
    for (const Snapshot& snapshot : bars) {
        const auto up = breakout.up->update(snapshot), down = breakout.down->update(snapshot);
        signals.push_back(!up || !down ? "-" : *up ? "up" : *down ? "down" : "in");
    }
    return signals;
}
using Signals = std::vector<std::string>;

TEST(Breakout, ComparesTheCloseWithTheBarsBeforeIt) {
    auto breakout = donchian_breakout(only, 3);
    EXPECT_EQ(breakout.up->readiness().stable_bars(), 4u);
    EXPECT_EQ(signals_over(breakout, {bar(10, 8, 9), bar(11, 9, 10), bar(12, 10, 11), bar(13, 11, 12.5),
                                      bar(14, 12, 13), bar(14, 9, 9.5), Snapshot(), bar(9), bar(8)}),
              (Signals{"-", "-", "-", "up", "in", "down", "-", "in", "down"}));
}

TEST(Breakout, ComparesTheCloseWithTheBandsOfItsBar) {
    auto breakout = keltner_breakout(only, 20, 10, 2.0);
    EXPECT_EQ(breakout.up->readiness().warm_up_bars, 10u);
    EXPECT_EQ(breakout.up->readiness().unstable_bars, 66u);

    breakout = keltner_breakout(only, 3, 2, 0.5);
    // On the third bar the average is 13, the true ranges average to (1 + 7) / 2, and the upper band is 15.
    EXPECT_EQ(signals_over(breakout, {bar(10, 9, 10), bar(10, 9, 10), bar(17, 10, 16), bar(16, 5, 5)}),
              (Signals{"-", "in", "up", "down"}));
}

TEST(Breakout, ContinuesItsChannelFromTheSavedState) {
    auto breakout = donchian_breakout(only, 2), resumed = donchian_breakout(only, 2);
    signals_over(breakout, {bar(10, 8, 9), bar(11, 9, 10), bar(12, 10, 11)});
    ASSERT_TRUE(resumed.up->load_state(breakout.up->save_state()));
    ASSERT_TRUE(resumed.down->load_state(breakout.down->save_state()));
    const std::vector<Snapshot> next = {bar(14, 11, 13), bar(14, 10, 12), bar(9)};
    EXPECT_EQ(signals_over(resumed, next), signals_over(breakout, next));
}

}  // namespace
}  // namespace torvex
