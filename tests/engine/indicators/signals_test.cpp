#include "every_indicator.h"
#include "indicators/bars_since.h"
#include "indicators/change.h"
#include "indicators/crossing.h"
#include "indicators/ema.h"
#include "indicators/every.h"
#include "indicators/if_else.h"
#include "indicators/lookback.h"
#include "indicators/match.h"
#include "indicators/ops/connectives.h"
#include "indicators/ops/functions.h"
#include "runtime/leaves/constant.h"
#include "runtime/signal_box.h"
#include "runtime/unstable.h"

namespace torvex {
namespace {

const std::nullopt_t gap = std::nullopt;

Chain<Atom, bool> is_rising() { return over(CrossesAbove{}, close(), field(BarField::open)); }

// One series for a rising close, one for a falling, one for neither.
Chain<Atom, double> match_direction() {
    using Direction = Match<Atom, double>;
    return Direction(over(Sign{}, over(Diff(1), close())),
                     {{1.0, over(Ema(20), close())}, {-1.0, over(Lag(1), close())}}, close());
}

const IndicatorRow signals[] = {
    {"change_of_a_real", [] { return over(Change<double>{}, close()); }},
    {"change_of_a_signal", [] { return over(Change<bool>{}, is_rising()); }},
    {"became_true", [] { return over(BecameTrue{}, is_rising()); }},
    {"became_false", [] { return over(BecameFalse{}, is_rising()); }},
    {"not", [] { return over(Not{}, is_rising()); }},
    {"every", [] { return over<Atom>(make_operator(Every(7))); }},
    {"bars_since", [] { return over(BarsSince{}, is_rising()); }, waits_for_data},
    {"if_else", [] { return over(IfElse{}, is_rising(), over(Ema(20), close()), over(Lag(1), close())); }},
    {"match", match_direction},
    {"unstable", [] { return Chain<Atom, double>(Unstable(over(Ema(20), close()))); }},
};
INSTANTIATE_TEST_SUITE_P(Signals, EveryIndicator, testing::ValuesIn(signals), row_name);

TEST(Change, ForgetsTheBarBeforeAGap) {
    EXPECT_EQ(outputs_of(Change<double>{})({1, 1, 2, gap, 2, 3, nan, nan}), "- 0 1 - - 1 1 1");
    EXPECT_EQ(outputs_of(Change<bool>{})({true, gap, true, true, false}), "- - - 0 1");
    EXPECT_EQ(outputs_of(BecameTrue{})({false, true, true, false, true}), "- 1 0 0 1");
    EXPECT_EQ(outputs_of(BecameFalse{})({false, true, true, false, true}), "- 0 0 1 0");
}

TEST(Every, FiresOnEachLastBarOfItsPeriod) {
    const auto fired = [](std::uint64_t period) {
        const auto pulse = make_operator(Every(period));
        std::string bars;
        for (int bar = 0; bar < 7; ++bar) bars += *pulse->push() ? '1' : '0';
        return bars;
    };
    EXPECT_EQ(fired(3), "0010010");
    EXPECT_EQ(fired(1), "1111111");
    EXPECT_EQ(fired(0), "0000000");
}

TEST(BarsSince, RepeatsItsCountInAGap) {
    EXPECT_EQ(outputs_of(BarsSince{})({false, false, true, false, false, gap, true, false}), "- - 0 1 2 2 0 1");
}

TEST(IfElse, PassesTheChosenSeriesOn) {
    EXPECT_EQ(outputs_of(IfElse{})({true, false, gap, true, false}, {1, 1, 1, gap, gap}, {2, 2, 2, 2, 2}),
              "1 2 - - 2");
}

TEST(SignalBox, IsFalseWithoutAValue) {
    const Chain<double, bool> change = over(Change<double>{}, Chain<double, double>(Identity<double>()));
    SignalBox<double> signal(change);
    EXPECT_EQ(signal.value(), false);
    const std::vector<double> series{1, 2, 2};
    std::vector<double> outputs(series.size());
    update_slice_flat(signal, std::span(series), outputs.data());
    EXPECT_EQ(outputs, (std::vector<double>{0, 1, 0}));
}

TEST(Unstable, IsStableOnceWarm) {
    const Chain<Atom, double> average = over(Ema(20), close());
    const Unstable declared(average);
    EXPECT_GT(average->readiness().unstable_bars, 0);
    EXPECT_EQ(declared.readiness().stable_bars(), average->readiness().warm_up_bars);
    EXPECT_TRUE(Unstable(average).load_state({}));  // as an older state has it
}

// Cases that give 10, 20 and 30, and a default that gives the key.
class MatchTest : public testing::Test {
protected:
    using Real = Chain<double, double>;
    Match<double, double> match{Identity<double>(),
                                {{1.0, Value<double>(10)}, {2.0, Value<double>(20)}, {2.0, Value<double>(30)}},
                                Identity<double>()};
};

TEST_F(MatchTest, TakesTheFirstEqualCase) {
    EXPECT_EQ(match.update(2), 20);
    EXPECT_EQ(match.update(3), 3);
    EXPECT_TRUE(std::isnan(*match.update(nan)));  // no case equals NaN, so the default is taken
}

TEST_F(MatchTest, RefusesAStateWithoutItsCases) {
    EXPECT_TRUE(match.load_state(Json::Object{}));  // constants have no state to miss

    const Real price = Identity<double>();
    Match<double, double> stateful(price, {{1.0, Value<double>(10)}, {2.0, over(Ema(3), price)}}, price);
    EXPECT_EQ(stateful.load_state(Json::Object{}).error().text(),
              "case[1] > expected a state object, got null");
    EXPECT_EQ(stateful.load_state({}).error().text(), "match: expected a state object, got null");
}

TEST_F(MatchTest, ComparesTextsLetterByLetter) {
    const auto regime = [](const char* text) { return ValueStr<double>(SharedText(text)); };
    Match<double, SharedText> match(regime("Bull"), {{SharedText("bull"), Value<double>(1)}}, Value<double>(0));
    EXPECT_EQ(match.update(0), 0);
}

}  // namespace
}  // namespace torvex
