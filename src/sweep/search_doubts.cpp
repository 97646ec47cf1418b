#include "sweep/search_doubts.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {
namespace {

bool has_never_lost(const Judgement& point) {
    const auto any = [&](Metric metric) {
        return std::ranges::any_of(point.documents,
                                   [&](const Metrics& run) { return run[metric].value_or(0.0) > 0.0; });
    };
    return any("trades.wins") && !any("trades.losses");
}

// They come last. That misleads where one of them has earned more than the best.
Doubts unranked_winners(const Sweep& sweep) {
    const Metric metric = sweep.settings.best_by->metric;
    if (!takes_losses(metric)) return {};
    const auto earned = [&](std::size_t point) {
        return sweep.judgements[point].pooled("returns.total")->value.mean;
    };
    std::size_t winners = 0, better = 0;
    for (const std::size_t point : std::span(sweep.rows).subspan(sweep.ranked)) {
        if (sweep.judgements[point].ruin_bar() || !has_never_lost(sweep.judgements[point])) continue;
        ++winners;
        better += sweep.ranked == 0 || earned(point) > earned(sweep.rows.front());
    }
    if (better == 0) return {};
    return {fill(
        "{} of {} points never lost a trade. Without a loss there is no `{}`, so they rank last, whatever they earned. "
        "`trades.expectancy` ranks them, too",
        winners, sweep.rows.size(), metric.row().key)};
}

Doubts no_ranking(const Sweep& sweep) {
    if (sweep.ranked > 0) return {};
    return {fill(
        "no point of the grid can be ranked by `{}`, so the rows are in its order and `best` is only the first. A "
        "point needs a value for at least half of its windows or members, and an account that is never ruined",
        sweep.settings.best_by->metric.row().key)};
}

// Who waits for long misses what prices do meanwhile. A little of that is in every search for the length of an average.
Doubts uneven_waits(const Sweep& sweep) {
    const auto [shortest, longest] = sweep.waiting;
    if (std::min(longest, sweep.bars) - std::min(shortest, sweep.bars) <= sweep.bars / 4) return {};
    return {fill(
        "the points are ranked by different days: one waits for {} of the {} bars before it trades, and another for {}. "
        "`!unstable` around an average waives the wait until its start no longer shows",
        shortest, sweep.bars, longest)};
}

}  // namespace

Doubts doubts_about(const Sweep& sweep) {
    if (!sweep.settings.best_by) return {};
    Doubts doubts = unranked_winners(sweep);
    if (doubts.empty()) doubts = no_ranking(sweep);
    std::ranges::move(uneven_waits(sweep), std::back_inserter(doubts));
    return doubts;
}

Doubts doubts_about(const WalkForward& walk) {
    if (walk.unchosen == 0) return {};
    return {fill(
        "{} of {} folds had nothing to choose by: no point had a value, but for ruined ones. They stay with the choice "
        "before, or at first with the first point that isn't ruined",
        walk.unchosen, walk.folds.size())};
}

}  // namespace torvex
