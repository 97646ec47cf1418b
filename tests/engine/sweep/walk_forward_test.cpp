#include "sweep/walk_forward.h"

#include "metrics/returns.h"
#include "sweep/trials_over.h"

namespace torvex {
namespace {

const Params axes = {{"FAST", "2..5"}, {"SLOW", Json::List{6, 12, 24}}};
const RankBy by_sharpe{"risk_adjusted.sharpe"};

WalkForward walked(const Trials& trials, const std::optional<RankBy>& best_by, FoldSizes sizes = {100, 50}) {
    SearchResult<WalkForward> result = walk_forward(trials, best_by, sizes, nobody_stops);
    if (!result) throw std::invalid_argument(result.error().reason.text());
    return std::move(*result);
}

std::vector<std::size_t> winners(const WalkForward& walk) {
    std::vector<std::size_t> winners;
    for (const FoldResult& fold : walk.folds) winners.push_back(fold.winner);
    return winners;
}

// The best point by the metric of each fold's own bars, found by cutting whole runs.
TEST(WalkForward, ChoosesTheBestOfEachFold) {
    const std::vector<Snapshot> bars = walk(500, 1);
    const Trials trials = trials_over(bars, axes);
    const WalkForward walk = walked(trials, by_sharpe);
    EXPECT_EQ(walk.clock.skipped(), 24u);
    ASSERT_EQ(walk.folds.size(), 7u);
    for (const FoldResult& fold : walk.folds) {
        std::vector<MaybeReal> sharpes;
        for (std::size_t point = 0; point < 12; ++point) {
            const RunReport report = *trials.run({point, 0}, nobody_stops);
            const auto [start, end] = fold.range.in_sample;
            sharpes.push_back(metrics_of(Slicer(report).cut(start, end), {})["risk_adjusted.sharpe"]);
        }
        EXPECT_EQ(fold.winner, best_of(sharpes, Better::higher));
        EXPECT_EQ((*fold.in_sample[0])["risk_adjusted.sharpe"], sharpes[fold.winner]);
    }
}

TEST(WalkForward, KnowsNothingOfTheFuture) {
    const std::vector<Snapshot> bars = walk(500, 1), other = walk(500, 99);
    const WalkForward before = walked(trials_over(bars, axes), by_sharpe);
    for (const FoldResult& fold : before.folds) {
        std::vector<Snapshot> changed = bars;
        std::copy(other.begin() + fold.range.in_sample.end, other.end(),
                  changed.begin() + fold.range.in_sample.end);
        const std::vector<std::size_t> after = winners(walked(trials_over(changed, axes), by_sharpe));
        for (std::size_t i = 0; before.folds[i].range.in_sample.end <= fold.range.in_sample.end; ++i) {
            EXPECT_EQ(after[i], before.folds[i].winner);
            if (i + 1 == before.folds.size()) break;
        }
    }
}

TEST(WalkForward, StitchesWhatItsWinnersEarned) {
    const std::vector<Snapshot> bars = walk(500, 1);
    const Trials trials = trials_over(bars, axes);
    const WalkForward walk = walked(trials, by_sharpe, {100, 50, 5});
    const std::span<const double> equity = walk.composites[0].equity();
    const std::vector<double> returns = per_bar_returns(equity, 1.0);
    std::size_t bar = 0;
    double trades = 0, exposed = 0;
    for (const FoldResult& fold : walk.folds) {
        const RunReport report = *trials.run({fold.winner, 0}, nobody_stops);
        const std::vector<double> of_run = per_bar_returns(report.equity_curve, 1.0);
        const auto [start, end] = fold.range.out_of_sample;
        for (std::size_t i = start; i < end; ++i) EXPECT_NEAR(returns[bar++], of_run[i], 1e-12);
        trades += *(*fold.out_of_sample[0])["trades.total"];
        exposed += *(*fold.out_of_sample[0])["trades.exposure_pct"] * static_cast<double>(end - start);
    }
    EXPECT_EQ(bar, equity.size());
    // A rule that only buys has no short trade, wherever one fold follows another.
    EXPECT_GT(trades, 10);
    EXPECT_EQ(walk.judged[0]["trades.total"], trades);
    EXPECT_EQ(walk.judged[0]["trades.short_trades"], 0.0);
    EXPECT_DOUBLE_EQ(*walk.judged[0]["trades.exposure_pct"], exposed / static_cast<double>(bar));
    // With all that is bought at what the composite could pay for it.
    for (const BarFill& fill : walk.composites[0].fills()) {
        EXPECT_LE(fill.fill.units * fill.fill.price, equity[fill.bar] * 1.05);
    }
}

TEST(WalkForward, WithoutARankingTakesTheFirstPoint) {
    const std::vector<Snapshot> bars = walk(300, 1);
    EXPECT_EQ(winners(walked(trials_over(bars, axes), {})), std::vector<std::size_t>(3, 0));
    // One that has no value is no ranking.
    const auto refused =
        walk_forward(trials_over(bars, axes), RankBy{"costs.cost_drag_pct"}, {100, 50}, nobody_stops);
    EXPECT_TRUE(refused.error().reason.text().starts_with(
        "`best_by` names `costs.cost_drag_pct`, which has no value in any fold"));
}

// --- panels -----------------------------------------------------------------------------------------------

std::vector<Snapshot> on_days(std::vector<int> days) {
    std::vector<Snapshot> bars;
    for (const int day : days) bars.push_back(walk(1, 1, "BTC", day)[0]);
    return bars;
}

TEST(Clock, GivesEachMemberItsOwnBars) {
    const std::vector<Snapshot> early = on_days({1, 2, 3, 4}), late = on_days({4, 5, 6}), none;
    const std::vector<PanelMember> members = {
        {"early", Market(early)}, {"late", Market(late)}, {"none", Market(none)}};
    const Clock clock = *Clock::of_panel(members, 0);
    EXPECT_EQ(clock.size(), 6u);
    EXPECT_EQ(clock.bars_of(0, {1, 6}), (BarRange{1, 4}));
    EXPECT_EQ(clock.bars_of(1, {0, 3}), BarRange());
    EXPECT_EQ(clock.bars_of(1, {2, 6}), (BarRange{0, 3}));
    EXPECT_EQ(clock.bars_of(2, {0, 6}), BarRange());

    const Clock after_two = *Clock::of_panel(members, 2);
    EXPECT_EQ(after_two.skipped(), 2u);  // when the first member is ready
    EXPECT_EQ(after_two.bars_of(0, {0, 4}), (BarRange{2, 4}));
    EXPECT_TRUE(
        Clock::of_panel(members, 4).error().text().starts_with("pooled panel: no member has more than 4 bars"));
}

TEST(Clock, RefusesBarsOutOfTheirOrder) {
    const std::vector<Snapshot> doubled = on_days({10, 20, 20});
    EXPECT_TRUE(
        check_times(std::vector<PanelMember>{{"A", Market(doubled)}})
            .error()
            .text()
            .starts_with(
                "pooled panel: member `A` is not strictly ascending in time at index 2 (1728000000 then "
                "1728000000)"));
    std::vector<Snapshot> timeless = on_days({10, 5});
    timeless.push_back(Snapshot());
    EXPECT_TRUE(check_times(std::vector<PanelMember>{{"A", Market(timeless)}})
                    .error()
                    .text()
                    .starts_with("pooled panel: member `A` has no bar time at index 2"));
}

struct Panel {
    std::vector<Snapshot> btc = walk(500, 3), eth = walk(250, 4, "ETH", 250);

    Trials trials() const {
        Trials trials = trials_over({{"BTC", Market(btc), "BTC"}, {"ETH", Market(eth), "ETH"}}, axes);
        trials.is_panel = true;
        trials.panel_axis = "SYMBOL";
        return trials;
    }
};

TEST(PanelWalkForward, ChoosesForAllMembersThatAreThere) {
    const Panel panel;
    const WalkForward walk = walked(panel.trials(), by_sharpe);
    EXPECT_FALSE(walk.folds[0].in_sample[1]);
    EXPECT_TRUE(walk.folds.back().in_sample[1]);
    // As long as there is one member, it is the walk of that one.
    const WalkForward alone = walked(trials_over(panel.btc, axes), by_sharpe);
    EXPECT_EQ(walk.folds[0].winner, alone.folds[0].winner);
    EXPECT_EQ(walk.composites[0].equity().size(), alone.composites[0].equity().size());
    EXPECT_EQ(walk.composites[1].equity().size(), 250u - 24u);
    EXPECT_TRUE(walk.shrinkage);
    EXPECT_EQ(walk.breadth()->members, 2u);
}

TEST(PanelWalkForward, LetsMembersTradeTheirOwnChoice) {
    const Panel panel;
    const WalkForward walk =
        walked(panel.trials(), RankBy{.metric = "risk_adjusted.sharpe", .shrink = true}, {120, 60});
    const FoldResult& last = walk.folds.back();
    ASSERT_EQ(last.choices.size(), 2u);
    EXPECT_TRUE(last.shrinkage);
    const Trials trials = panel.trials();
    const RunReport report = *trials.run({last.traded_by(1), 1}, nobody_stops);
    const BarRange bars = walk.clock.bars_of(1, last.range.out_of_sample);
    EXPECT_EQ((*last.out_of_sample[1])["returns.total"],
              metrics_of(Slicer(report).cut(bars.start, bars.end), {})["returns.total"]);
}

}  // namespace
}  // namespace torvex
