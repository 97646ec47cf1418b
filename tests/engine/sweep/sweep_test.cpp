/*
 * Checks that a search ranks the points of a grid by their metric, and that neither the number of
 * threads, a short last window nor a member with few bars changes the order. Trials over random
 * bars go through `ranked`, and the order in `rows` is held against a second search or a single
 * run. In a panel the members' scores are pooled, and with `shrink` each member gets a choice of
 * its own as well. The last test feeds hand-made scores straight to `rank`.
 */
#include "sweep/sweep.h"

#include "sweep/trials_over.h"

namespace torvex {
namespace {

// Four values of FAST by three of SLOW make the 12 points that the tests below count on.
const Params axes = {{"FAST", "2..5"}, {"SLOW", Json::List{6, 12, 24}}};

// A refusal is thrown with its reason, so that a test fails with that text instead of reading a
// result that is not there.
Sweep ranked(const Trials& trials, RankBy by = {"risk_adjusted.sharpe"}, std::uint64_t window = 0) {
    SearchResult<Sweep> result = sweep(trials, {{"risk_adjusted.sharpe"}, std::move(by), window}, nobody_stops);
    if (!result) throw std::invalid_argument(result.error().reason.text());
    return std::move(*result);
}

// Goes through `rows`, so the values come in ranked order and not in that of the grid.
std::vector<double> sharpes(const Sweep& sweep) {
    std::vector<double> sharpes;
    for (const std::size_t point : sweep.rows) {
        sharpes.push_back(sweep.judgements[point].pooled("risk_adjusted.sharpe")->value.mean);
    }
    return sharpes;
}

TEST(Sweep, PutsTheBestFirstOnAnyNumberOfThreads) {
    const std::vector<Snapshot> bars = walk(400, 1);
    Trials trials = trials_over(bars, axes);
    const Sweep all_threads = ranked(trials);
    EXPECT_TRUE(std::ranges::is_sorted(sharpes(all_threads), std::greater()));
    EXPECT_EQ(all_threads.rows.size(), 12u);
    trials.most_threads = 1;
    const Sweep one_thread = ranked(trials);
    // Whole rows are compared, so points with equal scores must keep their order too.
    EXPECT_EQ(one_thread.rows, all_threads.rows);
    EXPECT_EQ(sharpes(one_thread), sharpes(all_threads));

    const std::size_t best = all_threads.rows[0];
    const Result<RunReport> again = trials.run({best, 0}, nobody_stops);
    EXPECT_EQ(metrics_of(*again, {})["risk_adjusted.sharpe"], sharpes(all_threads)[0]);
}

// A remainder of two bars has any Sharpe ratio. It is told, but nobody is ranked by it.
TEST(Sweep, IsNotDecidedByARemainder) {
    // Windows of 100 bars cut 302 into three full ones and a remainder of two, hence the four
    // windows below.
    const std::vector<Snapshot> bars = walk(302, 2);
    const Trials trials = trials_over(bars, axes);
    const Sweep with_remainder = ranked(trials, {"risk_adjusted.sharpe"}, 100);
    EXPECT_EQ(with_remainder.judgements[0].windows[0].size(), 4u);

    const Sweep without =
        ranked(trials_over({{"", Market(std::span(bars).first(300))}}, axes), {"risk_adjusted.sharpe"}, 100);
    EXPECT_EQ(with_remainder.rows, without.rows);
}

TEST(Sweep, TellsWhichPointCannotRun) {
    const std::vector<Snapshot> bars = walk(50, 1);
    const auto refused = [&](Params axes) {
        return sweep(trials_over(bars, std::move(axes)), {}, nobody_stops).error();
    };
    // The first of several.
    EXPECT_EQ(refused({{"FAST", Json::List{2, 3, 0, 0.5}}, {"SLOW", 9}}).point, 2u);
    // Only SYMBOL has two values, so `BTC` is point 0 and `btc` point 1.
    const SearchRefusal no_symbol = refused({{"FAST", 2}, {"SLOW", 9}, {"SYMBOL", Json::List{"BTC", "btc"}}});
    EXPECT_EQ(no_symbol.point, 1u);
    EXPECT_TRUE(
        no_symbol.reason.text().starts_with("the document trades symbol `btc`, which is not in the input at"));
}

// --- panels -----------------------------------------------------------------------------------------------

struct Panel {
    // All three end on day 399, but ETH begins on day 100 and SOL on day 380.
    std::vector<Snapshot> btc = walk(400, 3), eth = walk(300, 4, "ETH", 100), sol = walk(20, 5, "SOL", 380);

    Trials trials() const {
        Trials trials = trials_over({{"BTC", Market(btc), "BTC"}, {"ETH", Market(eth), "ETH"}}, axes);
        trials.is_panel = true;
        // Gives each member its own symbol for the parameter. Without it the default, BTC, would
        // be asked of ETH too.
        trials.panel_axis = "SYMBOL";
        return trials;
    }
};

TEST(PanelSweep, RanksByTheMembersTogether) {
    const Panel panel;
    const Sweep pooled = ranked(panel.trials());
    // Alone, ETH needs its symbol as an axis. With a single value that axis leaves the numbers of
    // the 12 points as they are.
    const Sweep btc = ranked(trials_over(panel.btc, axes)),
                eth = ranked(trials_over(
                    panel.eth, {{"FAST", "2..5"}, {"SLOW", Json::List{6, 12, 24}}, {"SYMBOL", "ETH"}}));
    for (std::size_t point = 0; point < 12; ++point) {
        const auto sharpe = [&](const Sweep& sweep) {
            return sweep.judgements[point].pooled("risk_adjusted.sharpe")->value.mean;
        };
        EXPECT_DOUBLE_EQ(sharpe(pooled), (sharpe(btc) + sharpe(eth)) / 2);
    }
    EXPECT_TRUE(std::ranges::is_sorted(sharpes(pooled), std::greater()));
    // A panel is told its shrinkage even if nobody asked to shrink, but members choose only on
    // request.
    EXPECT_TRUE(pooled.shrinkage);
    EXPECT_TRUE(pooled.choices.empty());

    // A member with a handful of bars is told, and has no say.
    Trials with_short = panel.trials();
    with_short.members.push_back({"SOL", Market(panel.sol), "SOL"});
    EXPECT_EQ(ranked(with_short).rows, pooled.rows);
}

TEST(PanelSweep, RefusesAMemberWithoutTheSymbol) {
    const Panel panel;
    Trials trials = panel.trials();
    trials.panel_axis.reset();
    const Refusal refusal = sweep(trials, {}, nobody_stops).error().reason;
    EXPECT_TRUE(refusal.text().starts_with(
        "panel member `ETH` has no bars for `BTC` — that member's stream carries `ETH`. A named symbol"))
        << refusal.text();
}

TEST(PanelSweep, LetsMembersChooseForThemselves) {
    const Panel panel;
    const Sweep shrunk = ranked(panel.trials(), {.metric = "risk_adjusted.sharpe", .shrink = true}, 60);
    ASSERT_EQ(shrunk.choices.size(), 2u);
    EXPECT_TRUE(shrunk.shrinkage->disagreement);
    EXPECT_GE(shrunk.searches->effective, 1.0);
    EXPECT_TRUE(shrunk.demeaned[shrunk.rows[0]]);
}

// Every point is good for both members but for one, which is the best of all and ruins the second.
TEST(Ranking, OffersNobodyAPointThatRuinedHim) {
    const Grid grid({*Subgrid::of({{"A", "1..4"}})});
    // Four points, and two members of 100 bars in two windows each. A cell therefore takes three
    // scores: the whole and both windows.
    Scores scores(4, {{100, {50, 50}}, {100, {50, 50}}});
    for (std::size_t point = 0; point < 4; ++point) {
        for (std::size_t member = 0; member < 2; ++member) {
            // Scores rise by one per point and the second member stands ten higher. Point 2 gives
            // him 12, with 12.5 and 11.5 in the windows.
            const double score = static_cast<double>(point) + (member ? 10.0 : 0.0);
            const double noise = point % 2 ? 0.5 : -0.5;
            std::ranges::copy(std::array<MaybeReal, 3>{score, score - noise, score + noise},
                              scores.of(point, member).begin());
        }
    }
    // Has to come before the table is decomposed and ranked, as both read these scores.
    scores.ruin(3, 1);
    const Decomposition fit = *scores.table().decompose();
    const Ranking ranking = *rank(grid, scores, {.metric = "returns.total", .shrink = true}, &fit);
    EXPECT_EQ(best_of(ranking.keys, Better::higher), 2u);
    // The first member keeps point 3, which did him no harm. The second gets 2, his best among the
    // rest, and so does the common ranking.
    EXPECT_EQ(ranking.choices, (std::vector<std::optional<std::size_t>>{3, 2}));
    EXPECT_EQ(best_of(rank(grid, scores, {"returns.total"}, nullptr)->keys, Better::higher), 2u);
}

}  // namespace
}  // namespace torvex
