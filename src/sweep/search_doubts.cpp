#include "sweep/search_doubts.h"

#include <algorithm>

#include "base/text.h"

namespace torvex {
namespace {

// Points without a single loss come last. That misleads where one of them has earned more than the best.
Doubts unranked_winners(const Sweep& sweep) {
    const Metric metric = sweep.settings.best_by->metric;
    const char* losses = needed_losses(metric);
    if (!losses) return {};
    const auto earned = [&](std::size_t point) {
        return sweep.judgements[point].pooled("returns.total")->value.mean;
    };
    std::size_t winners = 0, better = 0;
    for (const std::size_t point : std::span(sweep.rows).subspan(sweep.ranked)) {
        if (sweep.judgements[point].ruin_bar() || earned(point) <= 0.0) continue;
        ++winners;
        better += sweep.ranked == 0 || earned(point) > earned(sweep.rows.front());
    }
    if (better == 0) return {};
    return {fill(
        "{} of {} points have gained and rank last all the same: there is no `{}` without {}. `returns.total_pct` "
        "ranks them, too",
        winners, sweep.rows.size(), metric.row().key, losses)};
}

Doubts grown_amounts(const Sweep& sweep) {
    if (!sweep.hangs_on_growth) return {};
    return {fill(
        "the `{}` of a window counts what earlier ones have made: had all begun with the same money, another point "
        "would be the best. `returns.total_pct` and `trades.average_return_pct` compare them alike",
        sweep.settings.best_by->metric.row().key)};
}

Doubts no_ranking(const Sweep& sweep) {
    if (sweep.ranked > 0) return {};
    return {fill(
        "no point of the grid can be ranked by `{}`, so the rows are in its order and `best` is only the first. A "
        "point needs a value for at least half of its windows or members, and an account that is never ruined",
        sweep.settings.best_by->metric.row().key)};
}

// Who waits for long misses what prices do meanwhile. Some of that is in every search for the length of an average.
Doubts uneven_waits(const Sweep& sweep) {
    const auto [shortest, longest] = sweep.waiting;
    if (longest - shortest <= sweep.bars / 2) return {};
    return {fill(
        "the points are ranked by different days: until the start of its averages no longer shows, one of them lets {} "
        "of the {} bars pass, and another {}. `!unstable` around an average waives that wait",
        shortest, sweep.bars, longest)};
}

}  // namespace

Doubts doubts_about(const Sweep& sweep) {
    if (!sweep.settings.best_by) return {};
    Doubts doubts = unranked_winners(sweep);
    if (doubts.empty()) doubts = no_ranking(sweep);
    for (const auto find : {grown_amounts, uneven_waits}) {
        std::ranges::move(find(sweep), std::back_inserter(doubts));
    }
    return doubts;
}

Doubts doubts_about(const WalkForward& walk, const std::optional<RankBy>& best_by) {
    if (!best_by) {
        if (walk.grid.size() == 1) return {};
        return {fill(
            "nothing was chosen: without `best_by` every fold trades the first of the {} points. `best_by=\"sharpe\"` "
            "chooses",
            walk.grid.size())};
    }
    Doubts doubts;
    if (walk.unchosen > 0) {
        doubts.push_back(fill(
            "{} of {} folds had nothing to choose by: no point has a value there, as where none has traded, or all are "
            "ruined. Such a fold stays with the choice before it, and the first takes the first point of the grid",
            walk.unchosen, walk.folds.size()));
    }
    const std::size_t misled = std::ranges::count(walk.folds, true, &FoldResult::passes_over_better);
    if (misled > 0) {
        const Metric metric = best_by->metric;
        doubts.push_back(fill(
            "in {} of {} folds a point had earned more than the choice, and was passed over: there is no `{}` without "
            "{}. `returns.total_pct` ranks it, too",
            misled, walk.folds.size(), metric.row().key, needed_losses(metric)));
    }
    return doubts;
}

Doubts doubts_about_choice(const Trials& trials, std::size_t winner,
                           std::span<const std::optional<std::size_t>> choices, const std::atomic<bool>& stop) {
    std::vector<Doubts> told(trials.members.size());
    const auto run = [&](std::size_t member) {
        const std::size_t point = member < choices.size() ? choices[member].value_or(winner) : winner;
        told[member] = trials.doubts_about({point, member}, stop).value_or(Doubts());
    };
    parallel_for(told.size(), stop, run, trials.most_threads);
    return *std::ranges::max_element(told, {}, &Doubts::size);
}

}  // namespace torvex
