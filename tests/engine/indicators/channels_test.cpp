/*
 * Checks three price channels, each giving an upper, a middle and a lower line. Bollinger is one
 * operator on a single source, while Keltner and Donchian are put together from other chains, each
 * with a state of its own. Expected lines are compared over the sample bars, with `none` where a
 * window is not yet full. The last tests compare the nested states as text and the refusals that
 * name the part that does not fit.
 */
#include "indicators/recipes.h"
#include "runtime/leaves/constant.h"
#include "sample_bars.h"

namespace torvex {
namespace {

const IndicatorRow channels[] = {
    {"bollinger", [] { return over(Bollinger(20, 2.0), close()); }},
    {"keltner", [] { return keltner(close(), bars(), 20, 10, 2.0); }},
    {"donchian", [] { return donchian(field(BarField::high), field(BarField::low), 20); }},
};
INSTANTIATE_TEST_SUITE_P(Channels, EveryIndicator, testing::ValuesIn(channels), row_name);

// Reads plain candles, as the sample bars are, where the table above uses chains that read atoms.
const auto closes = [] { return each(BarField::close); };

TEST(Bollinger, IsAsWideAsThePopulationDeviation) {
    const auto chain = over(Bollinger(3, 2.0), closes());
    // The first three closes are 101, 103 and 101.5, with mean 101.8333. Their squared deviations
    // add up to 2.1667, and divided by 3, not 2, give a deviation of 0.8498; twice that on top of
    // the mean is 103.5330.
    expect_values(line(0, chain), {none, none, 103.5330065, 104.7416574, 102.291336, 99.30473785, 103.4664983,
                                   106.0232684, 104.7214713, 104.9439203});
    expect_values(line(1, chain), {none, none, 101.8333333333, 101, 99.66666666667, 98.83333333333,
                                   100.16666666667, 101.8333333333, 102.6666666667, 102});
}

TEST(Bollinger, KeepsItsWindowThroughAGap) {
    const auto op = make_operator(Bollinger(2, 1.0));
    op->push(1.0);
    EXPECT_TRUE(op->push(3.0));
    EXPECT_FALSE(op->push({}));
    EXPECT_FALSE(op->value());
    // The gap gave no value but did not enter or empty the window, which now holds 3 and 5: mean
    // 4, deviation 1. The fourth slot is unused by the three lines and stays 0.
    EXPECT_EQ(op->push(5.0)->value, (std::array{5.0, 4.0, 3.0, 0.0}));
}

TEST(Keltner, IsAsWideAsTheAverageRange) {
    // The average starts at the first close and moves by 2 / (4 + 1) = 0.4 of each difference:
    // 101, 101.8, 101.68. Nothing shows before the third bar, when the range over three bars is
    // there too; it is 3, and 101.68 + 1.5 * 3 = 106.18.
    const auto chain = keltner(closes(), each_bar(), 4, 3, 1.5);
    expect_values(line(0, chain), {none, none, 106.18, 105.158, 104.5114666667, 102.6179911111, 104.7782020741,
                                   106.2385261827, 106.3741856985, 105.3285580152});
    expect_values(line(1, chain), {none, none, 101.68, 100.408, 99.8448, 99.50688, 100.704128, 102.0224768,
                                   101.81348608, 101.288091648});
}

TEST(Keltner, AdvancesBothPartsOnEveryBar) {
    // The constant feeds the average even on an atom without a candle, so only the range lacks
    // input there, and that alone withholds all the lines.
    Chain<Atom, Lines> chain = keltner(Chain<Atom, double>(Value<Atom>(4.0)), bars(), 3, 1, 1.0);
    chain->update(Atom{Candle{9, 10, 8, 9, 1}, {}, {}});
    EXPECT_FALSE(chain->update(Atom{}));
    EXPECT_FALSE(chain->value());
    EXPECT_EQ(chain->readiness().stable_bars(), 1 + 10) << "the average of three settles in ten bars";
}

TEST(Donchian, SpansTheHighestHighAndTheLowestLow) {
    const auto chain = donchian(each(BarField::high), each(BarField::low), 3);
    expect_values(line(0, chain), {none, none, 104, 104, 104, 101.5, 103, 105, 105, 105});
    // The middle is halfway between the outer lines, as in (104 + 99) / 2 = 101.5, and not an
    // average of closes.
    expect_values(line(1, chain), {none, none, 101.5, 101, 100.25, 99, 99.75, 102, 102.5, 102.5});
    expect_values(line(2, chain), {none, none, 99, 98, 96.5, 96.5, 96.5, 99, 100, 100});
}

TEST(Channels, NestTheStatesOfTheirParts) {
    EXPECT_EQ(state_after(2, over(Bollinger(2, 1.0), closes())),
              R"({"k":1.0,"lower":101.0,"middle":102.0,"source":null,)"
              R"("stats":{"period":2,"sum":204.0,"window":[101.0,103.0]},"upper":103.0})");
    EXPECT_EQ(state_after(1, donchian(each(BarField::high), each(BarField::low), 1)),
              R"({"high":{"inner":{"count":1,"deque":[[0,102.0]],"period":1},"source":null,"value":102.0},)"
              R"("low":{"inner":{"count":1,"deque":[[0,99.0]],"period":1},"source":null,"value":99.0},)"
              R"("lower":99.0,"middle":100.5,"upper":102.0})");
    // Saved before the first bar, so the settings are there and the readings are null; an average
    // over 3 has an alpha of 2 / (3 + 1) = 0.5.
    EXPECT_EQ(state_after(0, keltner(closes(), each_bar(), 3, 2, 1.5)),
              R"({"atr":{"state":{"period":2,"seen":0,"sum":0.0,"value":null},)"
              R"("true_range":{"prev_close":null,"source":null,"value":null},"value":null},)"
              R"("ema":{"source":null,"state":{"alpha":0.5,"value":null},"value":null},)"
              R"("lower":null,"middle":null,"multiplier":1.5,"upper":null})");
}

TEST(Channels, SayWhereAStateDoesNotFit) {
    EXPECT_EQ(
        refusal_of(over(Bollinger(2, 2.5), closes()), state_after(2, over(Bollinger(2, 2.0), closes()))),
        "field `k`: state was saved with 2.0 but this run is configured with 2.5 — resuming continues the "
        "same strategy, so the document must not have changed");
    EXPECT_EQ(refusal_of(keltner(closes(), each_bar(), 4, 3, 1.5), R"({"ema":7})"),
              "field `ema` > expected a state object, got 7");
    // The refusal lists the path from the outermost field inwards, so the part with the other
    // period can be found.
    EXPECT_EQ(
        refusal_of(donchian(closes(), closes(), 3), state_after(0, donchian(closes(), closes(), 2))),
        "field `high` > field `inner`: state was saved at period 2 but this run is configured with period 3 "
        "— resuming continues the same strategy, so the document must not have changed");
}

}  // namespace
}  // namespace torvex
