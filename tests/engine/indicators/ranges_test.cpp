#include "indicators/adx.h"
#include "indicators/makers.h"
#include "indicators/range_volatility.h"
#include "indicators/sar.h"
#include "sample_bars.h"

namespace torvex {
namespace {

const IndicatorRow ranges[] = {
    {"true_range", [] { return over(TrueRange{}, bars()); }},
    {"atr", [] { return over(make::atr(5), bars()); }},
    {"dmi", [] { return over(Dmi(5), bars()); }},
    {"adx", [] { return over(make::adx(5), bars()); }},
    {"sar", [] { return over(*Sar::with(0.02, 0.2), bars()); }},
    {"parkinson", [] { return over(Parkinson(5), bars()); }},
    {"garman_klass", [] { return over(GarmanKlass(5), bars()); }},
    {"rogers_satchell", [] { return over(RogersSatchell(5), bars()); }},
};
INSTANTIATE_TEST_SUITE_P(Ranges, EveryIndicator, testing::ValuesIn(ranges), row_name);

TEST(TrueRange, IncludesTheGapFromTheLastClose) {
    expect_values(over(TrueRange{}, each_bar()), {3, 3, 3, 3.5, 3, 0, 4, 3, 3.5, 2});
}

TEST(Atr, IsWildersMeanOfTheTrueRanges) {
    expect_values(over(make::atr(3), each_bar()),
                  {none, none, 3, 3.1666666666667, 3.1111111111111, 2.0740740740741, 2.7160493827160,
                   2.8106995884774, 3.0404663923182, 2.6936442615455});
}

TEST(Atr, KeepsItsValueOnABarWithoutACandle) {
    Chain<Atom, double> chain = over(make::atr(1), bars());
    chain->update(Atom{Candle{9, 10, 8, 9, 1}, {}, {}});
    EXPECT_FALSE(chain->update(Atom{}));
    EXPECT_EQ(*chain->value(), 2);
    EXPECT_EQ(*chain->update(Atom{Candle{12, 12, 11, 11.5, 1}, {}, {}}), 3)
        << "against the close before the gap";
}

TEST(Adx, SharesOutTheMovement) {
    const std::vector<double> plus{none,        none,        none,        21.05263158, 14.28571429,
                                   14.28571429, 56.36363636, 60.02928258, 36.9952628,  27.83907656};
    const std::vector<double> minus{none, none,        none,        31.57894737, 37.5,
                                    37.5, 19.09090909, 12.29868228, 18.54274758, 26.3282974};
    expect_values(line(0, over(Dmi(3), each_bar())), plus);
    expect_values(line(1, over(Dmi(3), each_bar())), minus);
    expect_values(
        line(2, over(make::adx(3), each_bar())),
        {none, none, none, none, none, 36.55172414, 40.83367955, 49.21975398, 43.88817609, 30.18848217});
}

TEST(Dmi, CountsTheLargerMovementOfABarAlone) {
    const Candle before{9, 10, 8, 9, 1};
    const struct {
        double high, low;  // the close stays where it was, so the true range is what is between them
        double plus, minus;
    } rows[] = {{13, 7, 50, 0}, {11, 3, 0, 62.5}, {12, 6, 0, 0}, {9.5, 8.5, 0, 0}, {10.2, 7.8, 0, 0}};
    ASSERT_NE(10.2 - 10.0, 8.0 - 7.8) << "equal but for roundings";
    for (const auto& [high, low, plus, minus] : rows) {
        const auto dmi = make_operator(Dmi(1));
        dmi->push(before);
        EXPECT_EQ(dmi->push(Candle{9, high, low, 9, 1})->value, (std::array{plus, minus, 0.0, 0.0})) << high;
    }
}

TEST(Adx, RepeatsItsRecordOnABarWithoutACandle) {
    Chain<Atom, Lines> dmi = over(Dmi(1), bars()), chain = over(make::adx(1), bars());
    for (const Candle& bar : {Candle{9, 10, 8, 9, 1}, Candle{9, 12, 9, 11, 1}}) {
        dmi->update(Atom{bar, {}, {}});
        chain->update(Atom{bar, {}, {}});
    }
    EXPECT_FALSE(dmi->update(Atom{}));
    const auto record = chain->update(Atom{});
    ASSERT_TRUE(record);
    EXPECT_EQ(record->value, (std::array{200.0 / 3.0, 0.0, 100.0, 0.0}));
}

Candle high_low(double high, double low) { return {low, high, low, high, 1.0}; }

TEST(Sar, FollowsTheTrendAndTurnsWhenItIsTouched) {
    // Half of the way to the extreme, and all of it after one more extreme; never beyond the last two bars.
    EXPECT_EQ(
        outputs_of(*Sar::with(0.5, 1.0))({high_low(10, 8), high_low(12, 9), high_low(13, 11), high_low(12, 9.5),
                                          high_low(11, 9.5), high_low(11, 9), high_low(11.5, 10)}),
        "- 8 10 9 13 12 9");
    EXPECT_EQ(outputs_of(*Sar::with(0.5, 0.5))(
                  {high_low(8, 8), high_low(10, 10), high_low(10.5, 10.5), high_low(11, 11)}),
              "- 8 9 9.75")
        << "comes no closer than the maximum";
    EXPECT_EQ(outputs_of(*Sar::with(0.5, 1.0))({high_low(10, 8), high_low(10.5, 7)}), "- 10") << "starts short";
    EXPECT_EQ(outputs_of(*Sar::with(0.5, 1.0))({high_low(10, 8), high_low(11, 7)}), "- 8") << "starts long";
}

TEST(Sar, RefusesAnAccelerationThatCannotGrow) {
    EXPECT_EQ(Sar::with(none, 0.2).error().text(), "SAR acceleration step must be positive");
    EXPECT_EQ(Sar::with(0.3, 0.2).error().text(), "SAR maximum must be at least the step");
}

TEST(RangeVolatility, EstimatesTheDeviationFromWholeBars) {
    expect_values(over(Parkinson(3), each_bar()),
                  {none, none, 0.01772463355, 0.01884312069, 0.01907167794, 0.01614700746, 0.01475547925,
                   0.01435496262, 0.01859002981, 0.01696147408});
    expect_values(over(GarmanKlass(3), each_bar()),
                  {none, none, 0.01800657582, 0.01768602589, 0.01900120801, 0.01634871681, 0.01544538311,
                   0.01443921027, 0.01804652727, 0.01681633468});
    expect_values(over(RogersSatchell(3), each_bar()),
                  {none, none, 0.01707311726, 0.01612420226, 0.01835442173, 0.01604830865, 0.01542463406,
                   0.01376321594, 0.01685752003, 0.01588356828});
}

TEST(RangeVolatility, IsZeroExactlyWhenEveryTermIs) {
    const Candle flat = high_low(5, 5), wild = high_low(1e9, 1), calm = high_low(1.00000001, 1);
    EXPECT_EQ(outputs_of(Parkinson(2))({wild, high_low(1.1, 1), flat, flat}).substr(0, 2), "- ");
    EXPECT_TRUE(outputs_of(Parkinson(2))({wild, high_low(1.1, 1), flat, flat}).ends_with(" 0"));
    EXPECT_FALSE(outputs_of(Parkinson(2))({wild, calm, flat}).ends_with(" 0")) << "the calm bar still counts";
}

TEST(RangeVolatility, IsZeroForABarThatContradictsItself) {
    EXPECT_EQ(outputs_of(GarmanKlass(1))({Candle{5, 6, 6, 7, 1}}), "0");
}

TEST(RangeVolatility, ClearsItsValueOnABarWithoutACandle) {
    Chain<Atom, double> chain = over(Parkinson(1), bars());
    EXPECT_TRUE(chain->update(Atom{high_low(2, 1), {}, {}}));
    EXPECT_FALSE(chain->update(Atom{}));
    EXPECT_FALSE(chain->value());
}

TEST(Ranges, NestTheStatesOfTheirParts) {
    EXPECT_EQ(state_after(2, over(make::atr(2), each_bar())),
              R"({"state":{"period":2,"seen":2,"sum":6.0,"value":3.0},)"
              R"("true_range":{"prev_close":103.0,"source":null,"value":3.0},"value":3.0})");
    EXPECT_EQ(state_after(1, over(make::adx(2), each_bar())),
              R"({"adx":null,"dmi":{"minus_di":null,"minus_dm":{"period":2,"seen":0,"sum":0.0,"value":null},)"
              R"("plus_di":null,"plus_dm":{"period":2,"seen":0,"sum":0.0,"value":null},)"
              R"("prev":[102.0,99.0,101.0],"source":null,)"
              R"("true_range":{"period":2,"seen":0,"sum":0.0,"value":null}},)"
              R"("dx":{"period":2,"seen":0,"sum":0.0,"value":null},"minus_di":null,"plus_di":null})");
    EXPECT_EQ(state_after(2, over(*Sar::with(0.5, 1.0), each_bar())),
              R"({"af":0.5,"bars":2,"ep":103.5,"is_long":true,"max":1.0,"prev_high":103.5,"prev_low":100.5,)"
              R"("sar":101.25,"source":null,"step":0.5,"value":99.0})");
}

TEST(Ranges, SayWhereAStateDoesNotFit) {
    const std::string other_period =
        "state was saved at period 2 but this run is configured with period 3 — resuming continues the same "
        "strategy, so the document must not have changed";
    EXPECT_EQ(refusal_of(over(make::atr(3), each_bar()), state_after(4, over(make::atr(2), each_bar()))),
              "field `state`: " + other_period);
    EXPECT_EQ(refusal_of(over(make::atr(3), each_bar()), R"({"true_range":{"prev_close":true}})"),
              "field `true_range` > field `prev_close`: invalid type: boolean `true`, expected f64");
    EXPECT_EQ(refusal_of(over(make::adx(3), each_bar()), state_after(4, over(make::adx(2), each_bar()))),
              "field `dmi` > field `plus_dm`: " + other_period);
    EXPECT_EQ(
        refusal_of(over(*Sar::with(1.0, 2.0), each_bar()), R"({"step":1})"),
        "field `step`: state was saved with 1 but this run is configured with 1.0 — resuming continues the "
        "same strategy, so the document must not have changed");
    EXPECT_EQ(refusal_of(over(*Sar::with(1.0, 2.0), each_bar()), R"({"bars":2,"is_long":true,"af":1})"),
              "field `ep`: invalid type: null, expected f64");
}

}  // namespace
}  // namespace torvex
