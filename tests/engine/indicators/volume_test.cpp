#include "indicators/mfi.h"
#include "indicators/volume_lines.h"
#include "indicators/vwap.h"
#include "sample_bars.h"

namespace torvex {
namespace {

const IndicatorRow volumes[] = {
    {"vwap", [] { return over(Vwap(5), bars()); }},
    {"obv", [] { return over(Obv{}, bars()); }},
    {"ad", [] { return over(Ad{}, bars()); }},
    {"mfi", [] { return over(Mfi(5), bars()); }},
};
INSTANTIATE_TEST_SUITE_P(Volumes, EveryIndicator, testing::ValuesIn(volumes), row_name);

// A bar that trades at one price.
Candle traded(double price, double volume) { return {price, price, price, price, volume}; }

TEST(Vwap, WeighsThePriceWithTheVolume) {
    expect_values(over(Vwap(3), each_bar()),
                  {none, none, 101.9074074074, 100.9102564103, 99.58333333333, 98.87878787879, 100.4871794872,
                   102.6888888889, 102.6666666667, 102.8846153846});
}

TEST(Vwap, HasNoValueWithoutVolume) {
    EXPECT_EQ(outputs_of(Vwap(2))({traded(9, 5), traded(9, -5)}), "- -");
    // The sums keep some rounding of what was traded before.
    EXPECT_EQ(outputs_of(Vwap(2))({traded(1, 0.3), traded(1, 0.2), traded(1, 0.1), traded(1, 0), traded(1, 0)}),
              "- 1 1 1 -");
}

TEST(VolumeLines, AddUpFromTheFirstBar) {
    expect_values(over(Obv{}, each_bar()), {10, 30, 15, -15, 10, 10, 50, 85, 80, 68});
    expect_values(over(Ad{}, each_bar()),
                  {3.333333333333, 16.66666666667, 6.666666666667, -14.76190476190, 1.904761904762,
                   1.904761904762, 28.57142857143, 40.23809523810, 36.66666666667, 30.66666666667});
}

TEST(Obv, NeitherRisesNorFallsToAndFromAPriceThatIsNotFinite) {
    for (const double price : {none, infinity}) {
        EXPECT_EQ(outputs_of(Obv{})({traded(1, 10), traded(price, 20), traded(1, 30), traded(2, 40)}),
                  "10 10 10 50");
    }
}

TEST(Mfi, IsTheShareOfRisingMoney) {
    expect_values(over(Mfi(3), each_bar()),
                  {none, none, none, 31.20315081, 0, 0, 62.36284767, 100, 93.77029221, 67.81931464});
}

TEST(Mfi, IsAHundredWithoutFallingMoney) {
    EXPECT_EQ(
        outputs_of(Mfi(2))({traded(0.3, 1), traded(0.2, 1), traded(0.1, 1), traded(0.1, 1), traded(0.1, 1)}),
        "- - 0 0 100");
    EXPECT_EQ(outputs_of(Mfi(1))({traded(2, 1), traded(1, 0)}), "- 100")
        << "nothing was traded on the way down";
    EXPECT_EQ(outputs_of(Mfi(2))({traded(1, 1), traded(2, 5), traded(1, -9)}), "- - 100") << "never more";
    EXPECT_EQ(outputs_of(Mfi(2))({traded(1, 1), traded(2, -2), traded(1, 9)}), "- - 0") << "never less";
}

// Their prices add up to 3.35322 in both orders, and to different reals.
TEST(Mfi, SeesNoMovementBetweenEqualPrices) {
    const Candle first{1.1175, 1.11809, 1.1173, 1.11783, 1}, second{1.1175, 1.11832, 1.11715, 1.11775, 1};
    ASSERT_NE(first.typical(), second.typical());
    EXPECT_EQ(outputs_of(Mfi(1))({first, second, first}), "- 100 100");
}

TEST(Mfi, IsUnknownWhileTheFlowOfAPriceThatIsNotFiniteIsHeld) {
    for (const double price : {none, infinity}) {
        EXPECT_EQ(outputs_of(Mfi(2))({traded(1, 1), traded(2, 1), traded(3, 1), traded(price, 1), traded(2, 1),
                                      traded(3, 1), traded(2, 1)}),
                  "- - 100 NaN NaN NaN 60");
    }
}

// The sums of both still carry rounding when they are resumed.
TEST(Volumes, KnowAWindowOfZerosWhenTheyAreResumed) {
    const struct {
        Chain<Candle, double> chain;
        std::vector<Candle> bars;  // the last comes again after the pause
        MaybeReal expected;
    } rows[] = {
        {over(Vwap(2), each_bar()),
         {traded(1, 0.3), traded(1, 0.2), traded(1, 0.1), traded(1, 0), traded(1, 0)},
         {}},
        {over(Mfi(2), each_bar()),
         {traded(0.3, 1), traded(0.2, 1), traded(0.1, 1), traded(0.1, 1), traded(0.1, 1)},
         100.0},
    };
    for (const auto& [fresh, bars, expected] : rows) {
        Chain<Candle, double> chain = fresh, resumed = fresh;
        for (const Candle& bar : bars) chain->update(bar);
        ASSERT_TRUE(resumed->load_state(chain->save_state()));
        EXPECT_EQ(resumed->update(bars.back()), expected);
    }
    // Older versions saved the rounding.
    Chain<Candle, double> vwap = over(Vwap(2), each_bar());
    ASSERT_TRUE(vwap->load_state(
        *parse_json(R"({"period":2,"sum_pv":1e-17,"sum_volume":2e-17,"value":null,"window":[[0,0],[0,0]]})")));
    EXPECT_EQ(vwap->update(traded(1, 0)), MaybeReal());
}

TEST(Volumes, KeepTheirValueOnABarWithoutACandle) {
    for (const Chain<Atom, double>& built :
         {over(Vwap(1), bars()), over(Obv{}, bars()), over(Ad{}, bars()), over(Mfi(1), bars())}) {
        Chain<Atom, double> chain = built;
        chain->update(Atom{sample_bars[0], {}, {}});
        const MaybeReal last = chain->update(Atom{sample_bars[1], {}, {}});
        EXPECT_FALSE(chain->update(Atom{}));
        EXPECT_TRUE(chain->value());
        EXPECT_EQ(chain->value(), last);
    }
}

TEST(Volumes, SaveTheirSums) {
    EXPECT_EQ(state_after(1, over(Vwap(2), each_bar())),
              R"({"period":2,"source":null,"sum_pv":1006.6666666666667,"sum_volume":10.0,"value":null,)"
              R"("window":[[1006.6666666666667,10.0]]})");
    EXPECT_EQ(state_after(2, over(Obv{}, each_bar())), R"({"prev_close":103.0,"source":null,"value":30.0})");
    EXPECT_EQ(state_after(0, over(Ad{}, each_bar())), R"({"cumulative":0.0,"source":null,"value":null})");
    EXPECT_EQ(state_after(0, over(Mfi(2), each_bar())),
              R"({"negative":{"period":2,"sum":0.0,"window":[]},"positive":{"period":2,"sum":0.0,"window":[]},)"
              R"("prev_typical":null,"source":null,"value":null})");
}

TEST(Volumes, SayWhereAStateDoesNotFit) {
    const auto vwap = over(Vwap(2), each_bar());
    EXPECT_EQ(
        refusal_of(vwap, R"({"period":2.0})"),
        "field `period`: state was saved with 2.0 but this run is configured with 2 — resuming continues the "
        "same strategy, so the document must not have changed");
    EXPECT_EQ(refusal_of(vwap, R"({"window":[[1,1],[1,1],[1,1]]})"),
              "field `window`: window holds 3 samples, more than its capacity of 2");
    EXPECT_EQ(refusal_of(vwap, R"({"window":[]})"), "field `sum_pv`: invalid type: null, expected f64");
    EXPECT_EQ(refusal_of(over(Ad{}, each_bar()), "{}"), "field `cumulative`: invalid type: null, expected f64");
    EXPECT_EQ(
        refusal_of(over(Mfi(3), each_bar()), state_after(4, over(Mfi(2), each_bar()))),
        "field `positive`: state was saved at period 2 but this run is configured with period 3 — resuming "
        "continues the same strategy, so the document must not have changed");
}

}  // namespace
}  // namespace torvex
