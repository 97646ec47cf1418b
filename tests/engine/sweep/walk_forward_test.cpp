/*
 * Checks the walk forward: each fold chooses a point by its in-sample bars and trades it on the
 * out-of-sample bars that follow, and the folds are stitched into one composite per member.
 * Expected values come from whole runs of a point cut to a fold, from replaying fills as an
 * account would, or from price paths simple enough to work out by hand. A composite begins with
 * its own cash at the first out-of-sample bar, so its curve and its fills count bars from there,
 * while a run counts from the start of the history. The clock that puts the members' bars on
 * common times is tested by itself.
 */
#include "sweep/walk_forward.h"

#include "metrics/returns.h"
#include "sweep/trials_over.h"

namespace torvex {
namespace {

const Params axes = {{"FAST", "2..5"}, {"SLOW", Json::List{6, 12, 24}}};
const RankBy by_sharpe{"risk_adjusted.sharpe"};
// Unlike the crossing of the shared header this one also sells short, so a change of sign turns
// the position over.
const char* const both_sides =
    "{root: BTC, long: {enter: !gt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}}, "
    "short: {enter: !lt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}}}";

// Without a ranking the first point is taken in each fold. A refusal is thrown with its reason, as
// the tests here expect a walk.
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
    // The slowest average needs 24 bars. Of the 476 left, 100 are the first in-sample range, and
    // the other 376 hold seven folds of 50.
    EXPECT_EQ(walk.clock.skipped(), 24u);
    ASSERT_EQ(walk.folds.size(), 7u);
    for (const FoldResult& fold : walk.folds) {
        std::vector<MaybeReal> sharpes;
        for (std::size_t point = 0; point < 12; ++point) {
            // The run covers the whole history and is cut afterwards, so its averages and its
            // position are already there when the in-sample range begins.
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
        // Everything from the end of this fold's in-sample range on is swapped for another walk.
        // Whatever was chosen up to this fold must stay as it was.
        std::vector<Snapshot> changed = bars;
        std::copy(other.begin() + fold.range.in_sample.end, other.end(),
                  changed.begin() + fold.range.in_sample.end);
        const std::vector<std::size_t> after = winners(walked(trials_over(changed, axes), by_sharpe));
        // Folds come in the order of time, so the loop ends at the first later one. The break
        // keeps the condition from reading past the last fold.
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
    // The 1.0 is what the account starts with. It gives the first bar something to be measured
    // against, so there are as many returns as bars.
    const std::vector<double> returns = per_bar_returns(walk.composites[0].equity_curve, 1.0);
    std::size_t bar = 0;
    double exposed = 0;
    for (const FoldResult& fold : walk.folds) {
        const RunReport report = *trials.run({fold.winner, 0}, nobody_stops);
        const std::vector<double> of_run = per_bar_returns(report.equity_curve, 1.0);
        const auto [start, end] = fold.range.out_of_sample;
        // `bar` counts through the composite while `i` is the bar in the history. Without costs
        // both must earn the same on each bar.
        for (std::size_t i = start; i < end; ++i) EXPECT_NEAR(returns[bar++], of_run[i], 1e-12);
        // Exposure is a percentage of a fold's bars, so it is weighted by their number before it
        // is compared with that of the whole.
        exposed += *(*fold.out_of_sample[0])["trades.exposure_pct"] * static_cast<double>(end - start);
    }
    // Holds only if the folds leave no gap and do not overlap.
    EXPECT_EQ(bar, returns.size());
    // A rule that only buys has no short trade, wherever one fold follows another.
    EXPECT_GT(*walk.judged[0]["trades.total"], 10.0);
    EXPECT_EQ(walk.judged[0]["trades.short_trades"], 0.0);
    EXPECT_DOUBLE_EQ(*walk.judged[0]["trades.exposure_pct"], exposed / static_cast<double>(bar));
}

// Whoever trades what a composite has filled, at its prices and commissions, has what it is worth on every bar: nothing
// is held that was not bought, and no costs are left out.
TEST(WalkForward, IsWhatAnAccountWouldHaveThatTradedItsFills) {
    std::vector<Snapshot> bars = walk(500, 1);
    // Bars without a close, one in seven, make the composite value its position at the last price
    // known.
    for (int i = 0; i < 500; i += 7) bars[i].own_entries()[0].atom.candle->close = std::nan("");
    // Goes back to the nearest bar that has a close. Bar 0 has none and nothing lies before it, so
    // this must not be asked for it. Out-of-sample bars begin well after that.
    const auto last_close = [&](std::uint64_t bar) {
        while (std::isnan(bars[bar].bar_of(Symbol("BTC"))->close)) --bar;
        return bars[bar].bar_of(Symbol("BTC"))->close;
    };
    Trials trials = trials_over(bars, axes, both_sides);
    // Keeps the books anew from the fills alone. Buying 2 units at 10 with a commission of 1 adds
    // 2 to `held` and takes 21 from `cash`; a sale has negative units and brings cash in.
    const auto expect_books = [&](FoldSizes sizes) {
        const WalkForward walk = walked(trials, by_sharpe, sizes);
        const RunReport& composite = walk.composites[0];
        auto fill = composite.fills.begin();
        double cash = composite.initial_equity, held = 0;
        std::size_t i = 0;
        for (const FoldResult& fold : walk.folds) {
            for (std::uint64_t bar = fold.range.out_of_sample.start; bar < fold.range.out_of_sample.end;
                 ++bar, ++i) {
                // One iterator serves all folds, so fills have to be sorted by bar, and those of a
                // bar are booked before it is valued.
                for (; fill != composite.fills.end() && fill->bar == i; ++fill) {
                    held += fill->fill.signed_units();
                    cash -= fill->fill.signed_units() * fill->fill.price + fill->fill.commission;
                }
                const double close = last_close(bar);
                // A ratio keeps the tolerance relative, whether the account began with 1 or 1000.
                // A failure leaves only this lambda, and the settings after it are still tried.
                ASSERT_NEAR((cash + held * close) / composite.equity_curve[i], 1.0, 1e-9) << i;
            }
        }
        // Guards against books that balance because hardly anything was traded.
        EXPECT_GT(*walk.judged[0]["trades.total"], 10.0);
    };
    expect_books({100, 20});
    // The settings pile up: each call below runs with the costs set before it, unless they are
    // replaced.
    trials.account.costs.spread.default_model = FixedBpsSpread{20};
    trials.account.costs.commission.default_model = PercentageCommission{0.01};
    expect_books({100, 20});
    expect_books({100, 20, 5});
    // A fixed fee of 3 is more than the single unit of money an account has by default.
    trials.account.cash = 1000;
    trials.account.costs.commission.default_model = FixedCommission{3};
    expect_books({100, 20});
    trials.account.costs.slippage.default_model = VolumeParticipationSlippage{0.0005, {}, {}};
    expect_books({100, 20});
}

// Prices rise by a half, and halve again.
std::vector<Snapshot> up_and_down() {
    std::vector<Snapshot> bars(300);
    for (int i = 0; i < 300; ++i) {
        const double price = 100.0 * std::pow(1.0035, i < 150 ? i : 300 - i);
        // The four prices of a bar are equal, so it makes no difference which of them an order is
        // filled at.
        bars[i].push(Symbol("BTC"), {}, {Candle{price, price, price, price, 1.0}, {}, {}});
    }
    return bars;
}
// Enters at once and has no exit. Above zero SIDE is a long, below zero a short, and at zero
// nothing is traded.
const char* const sided =
    "{root: BTC, long: {enter: !gt {lhs: !param SIDE, rhs: 0}}, short: {enter: !lt {lhs: !param SIDE, rhs: 0}}}";

// A short that prices have run away from is many times as large as what is left of its run. Nobody could open one.
TEST(WalkForward, TakesOverWhatAnAccountMayHold) {
    const std::vector<Snapshot> bars = up_and_down();
    for (const double ceiling : {1.0, 2.0, 50.0}) {
        Trials trials = trials_over(bars, {{"SIDE", -1}}, sided);
        trials.account.paper.max_gross = ceiling;
        // How many times its equity the run's short is worth on the last bar before the fold. Sold
        // near 100 with a price of 168 now, it owes about 1.68 and has 0.32 left, a little over
        // five times. So ceilings of 1 and 2 bind, and one of 50 does not.
        const double of_run = [&] {
            const RunReport run = *trials.run({0, 0}, nobody_stops);
            return run.fills[0].fill.units * bars[149].bar_of(Symbol("BTC"))->close / run.equity_curve[149];
        }();
        EXPECT_GT(of_run, 3.0);
        const WalkForward walk = walked(trials, {}, {150, 150});
        const Fill& taken = walk.composites[0].fills.at(0).fill;
        // The composite begins with 1, so the value of what it takes over is also its multiple of
        // equity.
        EXPECT_NEAR(taken.units * taken.price, std::min(ceiling, of_run), 1e-9);
        // The rest stays idle, and what a fold earns is told of the same account.
        const double fall = 1.0 - bars[299].bar_of(Symbol("BTC"))->close / taken.price;
        EXPECT_NEAR(walk.composites[0].equity_curve.back(), 1.0 + std::min(ceiling, of_run) * fall, 1e-9);
        // From about 168 the price falls back to 100, some 0.40 of it. With a ceiling of 1 the
        // composite ends near 1.40, and with 2 near 1.81.
        EXPECT_NEAR(*(*walk.folds[0].out_of_sample[0])["returns.total"], std::min(ceiling, of_run) * fall,
                    1e-9);
    }
}

// A trade that ends in a fold is told of as much as the fold's account has held, and of what it has earned there.
TEST(WalkForward, TellsOfTradesThatItHadTakenOver) {
    const std::vector<Snapshot> bars = up_and_down();
    for (const char* side : {"long", "short"}) {
        // From the first bar on, to one in the fold.
        const std::string rule = fill(
            "{root: BTC, {}: {enter: !lt {lhs: close, rhs: 101}, exit: !gt {lhs: close, rhs: !param LEVEL}}}",
            side);
        // The close passes 160 on bar 135, within the fold that goes from bar 100 to 149. The
        // position is thus taken over at its start and closed inside it.
        Trials trials = trials_over(bars, {{"LEVEL", 160}}, rule.c_str());
        const WalkForward walk = walked(trials, {}, {100, 50});
        const Metrics& told = *walk.folds[0].out_of_sample[0];
        const Fill& taken = walk.composites[0].fills.at(0).fill;
        const std::uint64_t first = walk.folds[0].range.out_of_sample.start;
        // A position is taken over at the last close before the fold, not at the price the run
        // once paid.
        EXPECT_EQ(taken.price, bars[first - 1].bar_of(Symbol("BTC"))->close);
        const double earned = taken.signed_units() * (walk.composites[0].fills.at(1).fill.price - taken.price);
        EXPECT_NEAR(*told["trades.expectancy"], earned, 1e-9);
        // Measured against the value taken over. The long goes from about 141 to 160, which is
        // some 13 percent, and not the 60 it made since the run bought near 100.
        EXPECT_NEAR(*told["trades.average_return_pct"], 100.0 * earned / (taken.units * taken.price), 1e-9);
        EXPECT_NEAR(*told["returns.total"], earned, 1e-9);
    }
}

// A run that has lost much owes many times what is left of it. Who takes it over borrows less, and pays for that alone.
TEST(WalkForward, PaysInterestOnWhatItOwes) {
    std::vector<Snapshot> bars(300);
    for (int i = 0; i < 300; ++i) {
        // Falls by a quarter and then stands still, so that from bar 150 on only interest moves
        // the equity.
        const double price = i < 150 ? 100.0 - i / 6.0 : 75.0;
        bars[i].push(Symbol("BTC"), {}, {Candle{price, price, price, price, 1.0}, {}, {}});
    }
    Trials trials = trials_over(bars, {{"SIDE", 1}}, sided);
    // Interest is 0.02 a year and a bar is a hundredth of one, which makes 0.0002 per bar, the
    // 1.0002 below.
    trials.account.paper = {.leverage = 3.0, .margin_rate = 0.02, .bar_year_fraction = 0.01};
    const WalkForward walk = walked(trials, {}, {200, 50});
    const std::vector<double>& equity = walk.composites[0].equity_curve;
    // An account of 1 holds 3 and owes 2. The holding keeps its worth while the debt grows, so
    // after the 100 bars of both folds about 0.96 is left.
    EXPECT_NEAR(equity.back(), 3.0 - 2.0 * std::pow(1.0002, equity.size()), 1e-9);
}

// Where the choice stays the same there is nothing to trade between two folds, and no fee to pay.
TEST(WalkForward, GoesOnWithAChoiceThatStays) {
    const std::vector<Snapshot> bars = walk(500, 1);
    for (const CommissionModel& commission :
         {CommissionModel(PercentageCommission{0.01}), CommissionModel(FixedCommission{0.003})}) {
        Trials trials = trials_over(bars, {{"FAST", 2}, {"SLOW", 6}}, both_sides);
        trials.account.costs.commission.default_model = commission;
        // Folds of 10 bars put many seams into the walk, and a fill at any of them would show in
        // the count.
        const WalkForward walk = walked(trials, {}, {100, 10});
        const RunReport run = *trials.run({0, 0}, nobody_stops);
        const std::uint64_t first = walk.folds[0].range.out_of_sample.start;
        const auto of_run =
            std::ranges::count_if(run.fills, [&](const BarFill& fill) { return fill.bar >= first; });
        EXPECT_EQ(walk.composites[0].fills.size(), 1 + of_run);  // the first takes over what is held
    }
}

TEST(WalkForward, PutsIdleMoneyToWorkWhereTheRunTradesNext) {
    // A short up to the 130th bar, and a long from there on.
    std::vector<Snapshot> bars = up_and_down();
    // Both rules compare strictly, so bar 130 itself, whose close equals LEVEL, enters neither
    // side.
    const double level = bars[130].bar_of(Symbol("BTC"))->close;
    Trials trials = trials_over(bars, {{"LEVEL", level}},
                                "{root: BTC, long: {enter: !gt {lhs: close, rhs: !param LEVEL}}, "
                                "short: {enter: !lt {lhs: close, rhs: !param LEVEL}}}");
    const RunReport run = *trials.run({0, 0}, nobody_stops);
    const WalkForward walk = walked(trials, {}, {110, 30});
    const std::vector<double>& equity = walk.composites[0].equity_curve;
    const std::size_t first = walk.folds[0].range.out_of_sample.start;
    // What a bar earned relative to the one before. The composite's curve starts at `first`, which
    // is why that is taken off the bar there.
    const auto earned = [](const std::vector<double>& equity, std::size_t bar) {
        return equity[bar] / equity[bar - 1] - 1.0;
    };
    // The run's short has grown to a multiple of its shrunken equity, while the composite holds
    // less for its money. As both returns are negative, the run losing more than twice as much
    // reads as less than.
    EXPECT_LT(earned(run.equity_curve, 125), 2.0 * earned(equity, 125 - first));  // both lose
    // Prices rise by 0.35 percent a bar, so more than 0.3 means that the whole account is in the
    // long again.
    EXPECT_GT(earned(equity, 136 - first), 0.003);
    EXPECT_NEAR(earned(equity, 136 - first), earned(run.equity_curve, 136), 1e-12);
}

// The run of a point may have become rich before a fold begins, which says nothing about the fold.
TEST(WalkForward, JudgesAmountsOfMoneyByTheAccountThatBeginsThere) {
    const std::vector<Snapshot> bars = walk(500, 1);
    Trials trials = trials_over(bars, axes);
    trials.account.cash = 1000;
    const WalkForward by_amount = walked(trials, RankBy{"run.final_equity"});
    // Each account begins its fold with the same 1000, so the highest final equity and the highest
    // return belong to the same point.
    EXPECT_EQ(winners(by_amount), winners(walked(trials, RankBy{"returns.total"})));
    for (const FoldResult& fold : by_amount.folds) {
        const Metrics& metrics = *fold.in_sample[0];
        EXPECT_NEAR(*metrics["run.initial_equity"], 1000.0, 1e-9);
        EXPECT_NEAR(*metrics["run.final_equity"], 1000.0 * (1.0 + *metrics["returns.total"]), 1e-9);
        // Amounts of single trades are scaled to that account as well, and not told in the money
        // of the run.
        EXPECT_LT(std::fabs(*metrics["trades.largest_win"]), 1000.0);
    }
}

TEST(WalkForward, StaysWithItsChoiceWhereThereIsNothingToChooseBy) {
    // No price moves before the 150th bar, nor from the 300th to the 450th.
    std::vector<Snapshot> bars = walk(600, 1);
    for (const auto& [start, end] : {std::pair(0, 150), std::pair(300, 450)}) {
        // The whole stretch repeats its last bar, so prices do not jump where it ends.
        for (int i = start; i < end; ++i) bars[i] = bars[end - 1];
    }
    const WalkForward walk = walked(trials_over(bars, axes), RankBy{"trades.win_rate_pct"}, {60, 60});
    std::size_t unchosen = 0;
    for (std::size_t i = 0; i < walk.folds.size(); ++i) {
        // Without a trade that closed there is no win rate. Such a fold must keep the winner of
        // the one before, and the very first falls back on point 0.
        if ((*walk.folds[i].in_sample[0])["trades.win_rate_pct"]) continue;
        ++unchosen;
        EXPECT_EQ(walk.folds[i].winner, i > 0 ? walk.folds[i - 1].winner : 0);
    }
    EXPECT_GT(unchosen, 2u);
    EXPECT_EQ(walk.unchosen, unchosen);
}

// The first point loses everything before the first fold, and the second never trades.
TEST(WalkForward, NeverTradesAPointThatIsRuined) {
    std::vector<Snapshot> bars = up_and_down();
    Trials trials = trials_over(bars, {{"SIDE", Json::List{-1, 0}}}, sided);
    // At five times its equity the short is wiped out once prices are up by a fifth, about 50 bars
    // in. Later they fall and a short would gain, yet point 0 must not come back.
    trials.account.paper.leverage = 5;
    const WalkForward walk = walked(trials, by_sharpe, {150, 50});
    EXPECT_EQ(winners(walk), std::vector<std::size_t>(3, 1));
}

TEST(WalkForward, IsWorthNothingOnceItIsRuined) {
    std::vector<Snapshot> bars = up_and_down();
    for (int i = 200; i < 300; ++i) {
        Candle& bar = *bars[i].own_entries()[0].atom.candle;
        // Prices jump to nine times theirs on bar 200 and drop to a tenth 20 bars later. The jump
        // ruins the short; the drop would make it rich again if the composite still held anything.
        for (double* price : {&bar.open, &bar.high, &bar.low, &bar.close}) *price *= i < 220 ? 9.0 : 0.1;
    }
    const WalkForward walk = walked(trials_over(bars, {{"SIDE", -1}}, sided), {}, {150, 20});
    const RunReport& composite = walk.composites[0];
    // Counted from the first out-of-sample bar: 200 - 150.
    ASSERT_EQ(composite.ruin_bar, 50u);
    EXPECT_GT(composite.equity_curve[49], 0.5);
    for (std::size_t i = 50; i < composite.equity_curve.size(); ++i) EXPECT_EQ(composite.equity_curve[i], 0.0);
    // New folds still begin after the ruin, but they must not trade.
    EXPECT_LE(composite.fills.back().bar, 50u);
}

// The run has become rich before the first fold. It hardly feels a fee there, and its orders are large for their bars.
// For whoever starts there neither is so.
void expect_costs_of_a_beginner(const CostConfig& costs) {
    std::vector<Snapshot> bars;
    for (int day = -150; day < 0; ++day) {
        // Grows by 3 percent a day, from about 1.2 to 97, and so meets the walk that begins near
        // 100.
        const double price = 100.0 * std::pow(1.03, day);
        bars.emplace_back().push(Symbol("BTC"), {}, {Candle{price, price, price, price, 1.0}, {}, {}});
    }
    const std::vector<Snapshot> after = walk(500, 1);
    bars.insert(bars.end(), after.begin(), after.end());
    Trials trials = trials_over(bars, {{"FAST", 2}, {"SLOW", 6}}, both_sides);
    trials.account.cash = 1000;
    trials.account.costs = costs;
    const WalkForward walk = walked(trials, by_sharpe, {150, 100});

    // The slower average needs 6 bars. An account that starts that much earlier is ready to trade
    // just when the first fold begins.
    const std::uint64_t ready = walk.folds[0].range.out_of_sample.start - 6;
    Trials fresh =
        trials_over({{"", Market(std::span(bars).subspan(ready))}}, {{"FAST", 2}, {"SLOW", 6}}, both_sides);
    fresh.account = trials.account;
    const RunReport account = *fresh.run({0, 0}, nobody_stops);
    // Both end on the last bar. One percent is left for what the two do differently around the
    // start.
    EXPECT_NEAR(walk.composites[0].equity_curve.back() / account.equity_curve.back(), 1.0, 0.01);
    // And so does the choice, which is one between accounts that begin with their fold.
    const std::uint64_t first = walk.folds[0].range.out_of_sample.size();
    EXPECT_NEAR(1.0 + *(*walk.folds[0].out_of_sample[0])["returns.total"],
                account.equity_curve[first + 5] / 1000.0, 0.01);
}
TEST(WalkForward, PaysWhatItsOwnTradesCost) {
    CostConfig fee, impact;
    fee.commission.default_model = FixedCommission{3};
    impact.slippage.default_model = VolumeParticipationSlippage{0.0005, {}, {}};
    expect_costs_of_a_beginner(fee);
    expect_costs_of_a_beginner(impact);
}

TEST(WalkForward, WithoutARankingTakesTheFirstPoint) {
    const std::vector<Snapshot> bars = walk(300, 1);
    // Of 300 bars 24 are skipped and 100 are in-sample, which leaves 176 for three folds of 50.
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
    // Each bar is the first of the same walk, so they differ in nothing but their day.
    for (const int day : days) bars.push_back(walk(1, 1, "BTC", day)[0]);
    return bars;
}

TEST(Clock, GivesEachMemberItsOwnBars) {
    const std::vector<Snapshot> early = on_days({1, 2, 3, 4}), late = on_days({4, 5, 6}), none;
    const std::vector<PanelMember> members = {
        {"early", Market(early)}, {"late", Market(late)}, {"none", Market(none)}};
    const Clock clock = *Clock::of_panel(members, 0);
    // Days 1 to 6 make six ticks, as day 4 counts once though two members have it. Ticks 1 to 5
    // are days 2 to 6, of which the early member has its bars 1 to 3.
    EXPECT_EQ(clock.size(), 6u);
    EXPECT_EQ(clock.bars_of(0, {1, 6}), (BarRange{1, 4}));
    EXPECT_EQ(clock.bars_of(1, {0, 3}), BarRange());
    EXPECT_EQ(clock.bars_of(1, {2, 6}), (BarRange{0, 3}));
    EXPECT_EQ(clock.bars_of(2, {0, 6}), BarRange());

    const Clock after_two = *Clock::of_panel(members, 2);
    EXPECT_EQ(after_two.skipped(), 2u);  // when the first member is ready
    EXPECT_EQ(after_two.bars_of(0, {0, 4}), (BarRange{2, 4}));
    // The longest member has exactly four bars, and skipping four would leave none.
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
    // Day 5 after day 10 is out of order as well, but the bar without a time is what gets
    // reported.
    std::vector<Snapshot> timeless = on_days({10, 5});
    timeless.push_back(Snapshot());
    EXPECT_TRUE(check_times(std::vector<PanelMember>{{"A", Market(timeless)}})
                    .error()
                    .text()
                    .starts_with("pooled panel: member `A` has no bar time at index 2"));
}

TEST(Clock, GoesByTheLatestOfABar) {
    std::vector<Snapshot> bars = on_days({2, 1});
    // The bar of day 1 also carries one of day 3 from another stream. By the later of the two it
    // follows day 2, so the order holds.
    bars[1].push(Symbol("BTC"), StreamId("1h"), on_days({3})[0].entries()[0].atom);
    EXPECT_TRUE(check_times(std::vector<PanelMember>{{"A", Market(bars)}}));
}

struct Panel {
    // ETH begins on day 250, halfway through BTC, and both end on day 499.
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
    // The first fold's in-sample range ends before ETH has any bar, so there are no metrics for
    // it.
    EXPECT_FALSE(walk.folds[0].in_sample[1]);
    EXPECT_TRUE(walk.folds.back().in_sample[1]);
    // As long as there is one member, it is the walk of that one.
    const WalkForward alone = walked(trials_over(panel.btc, axes), by_sharpe);
    EXPECT_EQ(walk.folds[0].winner, alone.folds[0].winner);
    EXPECT_EQ(walk.composites[0].equity_curve.size(), alone.composites[0].equity_curve.size());
    // ETH has its 24 bars behind it on day 274 and is traded from there to its last bar.
    EXPECT_EQ(walk.composites[1].equity_curve.size(), 250u - 24u);
    EXPECT_TRUE(walk.shrinkage);
    EXPECT_EQ(walk.breadth()->members, 2u);
}

// One member rises and the other falls, so that one of them loses by whatever is best for both.
TEST(PanelWalkForward, LetsMembersTradeTheirOwnChoice) {
    // Both start from the same random walk, so they differ only by the trend put on them below.
    std::vector<Snapshot> up = walk(400, 3), down = up;
    for (std::size_t i = 0; i < up.size(); ++i) {
        for (auto& [bars, growth] : {std::pair(&up, 1.01), std::pair(&down, 0.99)}) {
            Candle& bar = *(*bars)[i].own_entries()[0].atom.candle;
            // All four prices take the same factor, which keeps the high and the low where they
            // belong around the others.
            for (double* price : {&bar.open, &bar.high, &bar.low, &bar.close}) *price *= std::pow(growth, i);
        }
    }
    Trials trials =
        trials_over({{"up", Market(up)}, {"down", Market(down)}}, {{"BIAS", Json::List{-2, -1, 1, 2}}},
                    "{root: BTC, long: {enter: !gt {lhs: !param BIAS, rhs: 0}}, "
                    "short: {enter: !lt {lhs: !param BIAS, rhs: 0}}}");
    trials.is_panel = true;
    const WalkForward walk =
        walked(trials, RankBy{.metric = "risk_adjusted.sharpe", .shrink = true}, {120, 60});
    for (const FoldResult& fold : walk.folds) {
        ASSERT_EQ(fold.choices.size(), 2u);
        // One common choice would be long or short for both and lose on one of them. Choosing
        // apart, each member has to earn in each fold.
        EXPECT_NE(fold.choices[0], fold.choices[1]);
        for (const auto& earned : fold.out_of_sample) EXPECT_GT(*(*earned)["returns.total"], 0.0);
    }
    for (const Metrics& composite : walk.judged) EXPECT_GT(*composite["returns.total"], 0.0);
}

}  // namespace
}  // namespace torvex
