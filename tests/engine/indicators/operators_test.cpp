#include "every_indicator.h"
#include "indicators/ops/arithmetic.h"
#include "indicators/ops/comparisons.h"
#include "indicators/ops/connectives.h"
#include "indicators/ops/functions.h"
#include "indicators/sma.h"
#include "runtime/leaves/constant.h"

namespace torvex {
namespace {

Chain<Atom, double> average() { return over(Sma(5), close()); }
Chain<Atom, bool> is_rising() { return over(GtOp(), close(), field(BarField::open)); }
Chain<Atom, bool> is_high() { return over(GtOp(), close(), average()); }

const IndicatorRow operators[] = {
    {"add", [] { return over(AddOp(), close(), average()); }},
    {"div", [] { return over(DivOp(), close(), average()); }},
    {"gt", [] { return is_high(); }},
    {"eq_level",
     [] { return over(EqOp(Tolerance::of(0.5)), average(), Chain<Atom, double>(Value<Atom>(100.0))); }},
    {"and", [] { return over(AndOp(), is_rising(), is_high()); }},
    {"abs", [] { return over(Abs{}, close()); }},
    {"sign", [] { return over(Sign{}, close()); }},
    {"sqrt", [] { return over(Sqrt{}, close()); }},
    {"tanh", [] { return over(Tanh{}, close()); }},
    {"sigmoid", [] { return over(Sigmoid{}, close()); }},
};
INSTANTIATE_TEST_SUITE_P(Operators, EveryIndicator, testing::ValuesIn(operators), row_name);

// What an operator makes of two constants.
template <class Core, class T>
auto joined(Core core, T left, T right) {
    auto chain = over(std::move(core), Chain<double, T>(Constant<double, T>(left)),
                      Chain<double, T>(Constant<double, T>(right)));
    return chain->update(0.0);
}

TEST(Arithmetic, RefusesWhatHasNoResult) {
    EXPECT_EQ(joined(SubOp(), 10.0, 3.0), 7.0);
    EXPECT_EQ(joined(DivOp(), 6.0, 2.0), 3.0);
    EXPECT_FALSE(joined(DivOp(), 6.0, -0.0));
    EXPECT_TRUE(joined(DivOp(), 6.0, nan));
    EXPECT_FALSE(joined(PowOp(), -8.0, 1.0 / 3.0));
    EXPECT_FALSE(joined(PowOp(), 10.0, 400.0));
    EXPECT_EQ(joined(PowOp(), 2.0, -1100.0), 0.0);
    EXPECT_EQ(joined(PowOp(), nan, 0.0), 1.0);
}

TEST(Arithmetic, LargerAndSmallerTakeTheRightSideUnlessTheLeftOneWins) {
    EXPECT_EQ(joined(MaxOp(), nan, 5.0), 5.0);
    EXPECT_TRUE(std::isnan(*joined(MaxOp(), 5.0, nan)));
    EXPECT_TRUE(std::signbit(*joined(MaxOp(), 0.0, -0.0)));
    EXPECT_FALSE(std::signbit(*joined(MinOp(), -0.0, 0.0)));
}

TEST(Comparisons, TellRealsApartOnlyBeyondTheirTolerance) {
    const struct {
        double left, right;
        Tolerance tolerance;
        const char* holding;  // of "gt ge lt le eq ne", those that hold
    } cases[] = {
        {1.0, 1.0, {}, "ge le eq "},
        {100.0, 100.00000005, {}, "ge le eq "},
        {1e6, 1e6 + 0.0005, {}, "ge le eq "},
        {100.0, 100.001, {}, "lt le ne "},
        {100.0, 100.00000005, Tolerance::of(0.0), "lt le ne "},
        {10.4, 10.0, Tolerance::of(0.5), "ge le eq "},
        {10.6, 10.0, Tolerance::of(0.5), "gt ge ne "},
        {1.0, 1.0, Tolerance::of(-1.0), "ge le eq "},  // a negative epsilon acts as 0, and so does a NaN
        {1.0, 1.0, Tolerance::of(nan), "ge le eq "},
        {nan, 1.0, {}, ""},
        {infinity, infinity, {}, "ge le eq "},
        {-infinity, infinity, {}, "lt le ne "},
        {5.0, infinity, {}, "lt le ne "},
        {infinity, 5.0, Tolerance::of(0.5), "gt ge ne "},
    };
    for (const auto& [left, right, tolerance, holding] : cases) {
        std::string found;
        const auto ask = [&](const char* name, auto comparison) {
            if (*joined(comparison, left, right)) found += std::string(name) + " ";
        };
        ask("gt", GtOp(tolerance));
        ask("ge", GeOp(tolerance));
        ask("lt", LtOp(tolerance));
        ask("le", LeOp(tolerance));
        ask("eq", EqOp(tolerance));
        ask("ne", NeOp(tolerance));
        EXPECT_EQ(found, holding) << debug(left) << " and " << debug(right);
    }
}

TEST(Connectives, JoinBooleansAndTexts) {
    EXPECT_EQ(joined(AndOp(), true, false), false);
    EXPECT_EQ(joined(OrOp(), true, false), true);
    EXPECT_EQ(joined(XorOp(), true, true), false);
    EXPECT_EQ(joined(StrEqOp(), SharedText("up"), SharedText("up")), true);
    EXPECT_EQ(joined(StrEqOp(), SharedText("up"), SharedText("Up")), false);
    EXPECT_EQ(joined(StrNeOp(), SharedText("up"), SharedText("upper")), true);
}

TEST(Functions, GiveNothingOutsideTheirDomain) {
    EXPECT_EQ(outputs_of(Abs{})({-2, -0.0, nan, -infinity, std::nullopt}), "2 0 NaN inf -");
    EXPECT_EQ(outputs_of(Sign{})({-2, -0.0, 7, nan, -infinity}), "-1 0 1 - -1");
    EXPECT_EQ(outputs_of(Sqrt{})({4, -1, -0.0, nan, infinity}), "2 - -0 - inf");
    EXPECT_EQ(outputs_of(Tanh{})({0, 20, -infinity, nan}), "0 1 -1 -");
    EXPECT_EQ(outputs_of(Sigmoid{})({0, -1000, 1000, -infinity, nan}), "0.5 0 1 0 -");
}

TEST(Pointwise, AdvancesBothSidesOnEveryBar) {
    // The constant true decides an "or", but the warming side must not miss the bars.
    const Chain<double, double> number = Identity<double>();
    auto chain = over(OrOp(), Chain<double, bool>(Constant<double, bool>(true)),
                      over(GtOp(), over(Sma(2), number), number));
    EXPECT_FALSE(chain->update(1.0));
    EXPECT_EQ(chain->update(2.0), true);
}

TEST(Pointwise, IsReadyWithTheSlowerSideAndSavesBoth) {
    const auto constant = [](double value) { return Chain<double, double>(Value<double>(value)); };
    const auto sum = over(AddOp(), constant(1.0), constant(2.0));
    EXPECT_EQ(sum->readiness().warm_up_bars, 0u);
    EXPECT_EQ(sum->save_state().write(), R"({"lhs":null,"rhs":null})");

    const auto nested = over(GtOp(), constant(1.0), sum);
    EXPECT_EQ(nested->load_state(Json::Object{}).error().text(),
              "field `rhs` > expected a state object, got null");
}

}  // namespace
}  // namespace torvex
