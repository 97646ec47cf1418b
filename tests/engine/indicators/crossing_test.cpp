#include "indicators/crossing.h"

#include "every_indicator.h"
#include "indicators/sma.h"
#include "runtime/leaves/constant.h"

namespace torvex {
namespace {

const std::nullopt_t gap = std::nullopt;

const IndicatorRow crossings[] = {
    {"crosses_above", [] { return over(CrossesAbove(), close(), over(Sma(5), close())); }},
    {"crosses_below", [] { return over(CrossesBelow(), close(), over(Sma(5), close())); }},
    {"crosses_above_in_a_document",
     [] { return over(DocumentCrossing<GtOp>(), close(), over(Sma(5), close())); }},
    {"crosses_below_in_a_document",
     [] { return over(DocumentCrossing<LtOp>(), close(), over(Sma(5), close())); }},
};
INSTANTIATE_TEST_SUITE_P(Crossings, EveryIndicator, testing::ValuesIn(crossings), row_name);

TEST(Crossings, FireWhereOneSeriesHasRisenAboveAnother) {
    const struct {
        std::vector<MaybeReal> series;
        double level;
        std::optional<double> epsilon;
        const char* crossings;
    } cases[] = {
        {{1, 3, 3, 1, 3}, 2, {}, "- 1 0 0 1"},
        {{1, 3, gap, 3, 1, 3}, 2, {}, "- 1 - - 0 1"},
        {{1, gap, 3, 4}, 2, {}, "- - - 0"},
        {{3, nan, 3}, 2, {}, "- 0 1"},
        {{0, 1e6 + 0.0005, 1e6 + 0.002}, 1e6, {}, "- 0 1"},
        {{0, 1.5, 1.5000001}, 1, 0.5, "- 0 1"},
        {{0, infinity}, 1, 0.5, "- 1"},
        {{0, infinity, 0, 1}, 1, {}, "- 1 0 0"},
    };
    for (const auto& [series, level, epsilon, crossings] : cases) {
        const std::vector<MaybeReal> levels(series.size(), level);
        const Tolerance tolerance = Tolerance::of(epsilon);
        EXPECT_EQ(outputs_of(CrossesAbove(tolerance))(series, levels), crossings);
        EXPECT_EQ(outputs_of(CrossesBelow(tolerance))(levels, series), crossings);
        EXPECT_EQ(outputs_of(DocumentCrossing<GtOp>(tolerance))(series, levels), crossings);
        EXPECT_EQ(outputs_of(DocumentCrossing<LtOp>(tolerance))(levels, series), crossings);
    }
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

TEST(DocumentCrossing, IsSavedAsAComparisonBesideItsChanges) {
    const auto build = [] {
        return over(DocumentCrossing<GtOp>(), Chain<double, double>(Identity<double>()),
                    Chain<double, double>(Value<double>(10.0)));
    };
    auto crossing = build(), resumed = build();
    EXPECT_EQ(crossing->readiness().warm_up_bars, 2u);
    crossing->update(9.0);
    crossing->update(11.0);
    const Json saved = crossing->save_state();
    EXPECT_EQ(saved.write(),
              R"({"lhs":{"lhs":null,"reading":true,"rhs":null},"reading":true,)"
              R"("rhs":{"inner":{"lhs":null,"reading":true,"rhs":null},"prev":true,"value":true}})");
    ASSERT_TRUE(resumed->load_state(saved));
    EXPECT_EQ(resumed->update(12.0), false);
    EXPECT_EQ(resumed->load_state(*parse_json(R"({"lhs":{},"rhs":{"inner":{},"prev":"x"}})")).error().text(),
              "field `rhs` > field `prev`: invalid type: string \"x\", expected a boolean");
}

}  // namespace
}  // namespace torvex
