/*
 * Checks how the scores of grid points become a ranking, and the pieces around that: requests,
 * walk-forward folds and the breadth of a panel. Scores hold a value for each point and voice,
 * where a voice may also be split into parts. They are condensed into one key per point, by which
 * points are sorted, or into a table that keeps the voices apart. Both drop voices that are short
 * beside the others and points that too few voices speak for.
 */
#include "sweep/ranking.h"

#include <gtest/gtest.h>

#include "sweep/breadth.h"
#include "sweep/folds.h"

namespace torvex {
namespace {

constexpr MaybeReal none;

// One point, for which several voices speak.
Scores spoken(std::vector<std::pair<MaybeReal, std::uint64_t>> voices) {
    std::vector<Scores::Voice> lengths;
    for (const auto& [value, bars] : voices) lengths.push_back({bars, {}});
    Scores scores(1, lengths);
    for (std::size_t voice = 0; voice < voices.size(); ++voice) scores.of(0, voice)[0] = voices[voice].first;
    return scores;
}

TEST(Scores, ChargeTheSpreadOfAPointAgainstIt) {
    // The missing voice is left out, not taken for 0. The others have a mean of 2 and a deviation
    // of 1, of which half is charged: taken off where higher is better, added where lower is.
    const Scores scores = spoken({{1.0, 100}, {none, 100}, {3.0, 100}});
    EXPECT_EQ(scores.key(0, Better::higher, 0.5), 1.5);
    EXPECT_EQ(scores.key(0, Better::lower, 0.5), 2.5);
    EXPECT_EQ(spoken({{none, 100}}).key(0, Better::lower, 0.5), none);
}

TEST(Scores, LeaveOutWhatIsShortBesideTheMedianAndWhoWasRuined) {
    const auto key = [](std::vector<std::pair<MaybeReal, std::uint64_t>> voices) {
        return spoken(std::move(voices)).key(0, Better::higher, 0);
    };
    // The limit is half the median of the bars. With a median of 101 it is 50.5, so 50 bars are
    // too few and 51 are enough. The -123 would show up in the mean if its voice were let in.
    EXPECT_EQ(key({{2.0, 101}, {4.0, 101}, {-123.0, 50}}), 3.0);
    EXPECT_EQ(key({{2.0, 101}, {4.0, 101}, {9.0, 51}}), 5.0);
    EXPECT_EQ(key({{2.0, 100}, {-123.0, 20}}), 2.0);
    // The median of 400 sets a limit of 200. Half of the longest voice would be 500 and would shut
    // out the three of 400.
    EXPECT_EQ(key({{9.0, 1000}, {3.0, 400}, {3.0, 400}, {5.0, 400}, {-123.0, 0}}), 5.0);
    Scores ruined = spoken({{2.0, 101}, {9.0, 2}});
    // The ruined voice has only 2 bars and would be left out for that, yet it still takes the key
    // from the whole point.
    ruined.ruin(0, 1);
    EXPECT_EQ(ruined.key(0, Better::higher, 0), none);
}

// One lucky day in twenty windows has a Sharpe ratio that nobody reaches who trades in all of them.
TEST(Scores, AreNothingWhereMostHaveNone) {
    EXPECT_EQ(spoken({{9.0, 100}, {none, 100}, {none, 100}}).key(0, Better::higher, 0), none);
    // The short voice goes first. One value among the two that remain is half, and that suffices.
    EXPECT_EQ(spoken({{9.0, 100}, {none, 100}, {none, 20}}).key(0, Better::higher, 0), 9.0);

    Scores scores(2, {{90, {30, 30, 30}}, {90, {}}, {90, {}}});
    // The first slot is the value of the whole voice, and those of its parts follow. One part in
    // three is too few, so the table takes the whole, 0.5. The second point has one voice in three
    // and gets no cell.
    std::ranges::copy(std::array<MaybeReal, 4>{0.5, none, 9.0, none}, scores.of(0, 0).begin());
    scores.of(0, 1)[0] = 1.0;
    scores.of(1, 2)[0] = 9.0;
    const ScoreTable table = scores.table();
    EXPECT_EQ(table.cell(0, 0), std::vector{0.5});
    EXPECT_EQ(table.populated(), 2u);
}

TEST(Scores, FillATableWithWhatWasMeasuredByParts) {
    Scores scores(1, {{100, {40, 40, 10}}, {100, {40, 40}}, {9, {}}});
    // The part of 10 bars is short beside those of 40, which leaves one value in two: enough for
    // the table to take 2.0 instead of the whole. The second voice has no measured part and falls
    // back on 6.0.
    std::ranges::copy(std::array<MaybeReal, 4>{5.0, none, 2.0, -123.0}, scores.of(0, 0).begin());
    std::ranges::copy(std::array<MaybeReal, 3>{6.0, none, none}, scores.of(0, 1).begin());
    scores.of(0, 2)[0] = 7.0;
    const ScoreTable table = scores.table();
    EXPECT_EQ(table.cell(0, 0), std::vector{2.0});
    EXPECT_EQ(table.cell(0, 1), std::vector{6.0});
    EXPECT_TRUE(table.cell(0, 2).empty());
}

TEST(Ranking, KeepsTheOrderOfEqualPointsButChoosesTheLast) {
    // Missing keys come last in both directions.
    const MaybeReal keys[] = {2.0, none, 5.0, 5.0};
    EXPECT_EQ(best_first(keys, Better::higher), (std::vector<std::size_t>{2, 3, 0, 1}));
    EXPECT_EQ(best_first(keys, Better::lower), (std::vector<std::size_t>{0, 2, 3, 1}));
    EXPECT_EQ(best_of(keys, Better::higher), 3u);
    EXPECT_EQ(best_of(std::vector<MaybeReal>(2), Better::higher), std::nullopt);
}

TEST(Ranking, RefusesWhatMakesNoSense) {
    const Grid grid({*Subgrid::of({{"A", "1..4"}})});
    const auto refusal = [&](RankingRequest request) { return request.read(grid).error().text(); };
    EXPECT_EQ(refusal({.best_by = "sharpe", .risk_aversion = -0.5}), "--risk-aversion must be >= 0 (got -0.5)");
    EXPECT_EQ(refusal({.smoothing = Smoothing{{Kernel::box, 1.0}}}),
              "--smooth needs --best-by: there is no ranking key to average over the neighbourhood");
    EXPECT_TRUE(
        refusal({.best_by = "exposure_pct"}).starts_with("--best-by `exposure_pct` has no built-in direction"));
    // A request that names no metric is valid and yields no ranking.
    EXPECT_FALSE(*RankingRequest().read(grid));
}

TEST(Folds, LieOneBehindTheOther) {
    // Training takes 300 bars and testing the next 100, less the 10 between them, and folds
    // advance by 100. Fifty bars are left at the end, too few for another fold, and go to the last
    // test.
    const auto folds = *lay_out_folds(1050, 100, {300, 100, 10});
    ASSERT_EQ(folds.size(), 6u);
    EXPECT_EQ(folds[0], (Fold{{100, 400}, {410, 500}}));
    EXPECT_EQ(folds[5], (Fold{{600, 900}, {910, 1050}}));
    EXPECT_EQ(lay_out_folds(500, 100, {300, 100})->size(), 1u);
}

TEST(Folds, AreRefusedWhereNoneFits) {
    const auto refusal = [](std::uint64_t bars, FoldSizes sizes) {
        return lay_out_folds(bars, 100, sizes).error().text();
    };
    EXPECT_TRUE(
        refusal(100, {3, 1}).starts_with("walkforward: prefix skip (100 bars) is >= total bars (100);"));
    EXPECT_TRUE(
        refusal(499, {300, 100}).contains("(300+100 = 400 bars) doesn't fit into the usable range (399 bars"));
    // Added as 64-bit integers these sizes would wrap to 1 and seem to fit.
    EXPECT_TRUE(refusal(499, {~0ull, 2}).contains("= 18446744073709552000 bars"));
    EXPECT_TRUE(refusal(900, {300, 0}).starts_with("walkforward: embargo (0 bars) >= OS (0 bars)"));
}

TEST(Breadth, CountsSeriesThatMoveTogetherOnce) {
    std::vector<KeyedSeries> series(3);
    for (std::int64_t i = 0; i < 40; ++i) {
        for (std::size_t member = 0; member < 3; ++member) {
            if (member == 2 && i < 15) continue;  // too few to count
            series[member].keys.push_back(i);
            series[member].values.push_back(std::sin(static_cast<double>(i)));
        }
    }
    const PanelBreadth same = *breadth_of(series, 30);
    // The third series has 25 keys, below the 30 demanded, so two members remain and count as one.
    EXPECT_DOUBLE_EQ(same.effective, 1.0);
    EXPECT_EQ(same.members, 2u);
    for (double& value : series[1].values) value = -value;
    // Opposite series count as two and no more, though their correlation is -1.
    EXPECT_DOUBLE_EQ(breadth_of(series, 30)->effective, 2.0);
    EXPECT_DOUBLE_EQ(breadth_of(series, 30)->mean_correlation, -1.0);
    series[0].values.assign(40, 1.0);  // never moves
    EXPECT_FALSE(breadth_of(series, 30));
}

}  // namespace
}  // namespace torvex
