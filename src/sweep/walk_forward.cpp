#include "sweep/walk_forward.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "metrics/returns.h"
#include "sweep/fold_scores.h"
#include "sweep/follower.h"
#include "sweep/readiness.h"

namespace torvex {
namespace {

// Whether a point that can't be ranked has earned more than the winner.
bool passes_over_better(const Scores& scores, const Scores& earned, std::span<const MaybeReal> keys,
                        std::size_t winner) {
    const auto total = [&](std::size_t point) { return earned.key(point, Better::higher, 0.0); };
    const MaybeReal most = total(winner);
    for (std::size_t point = 0; point < keys.size(); ++point) {
        if (keys[point] || scores.is_ruined(point)) continue;
        const MaybeReal own = total(point);
        if (own && most && *own > *most) return true;
    }
    return false;
}

// Gives whether there was anything to choose by. What the points have earned is told where not all can be ranked.
Result<bool> choose(const Grid& grid, const Scores& scores, const Scores* earned, const RankBy& by,
                    FoldResult& fold) {
    const std::optional<Decomposition> fit = by.shrink ? scores.table().decompose() : std::nullopt;
    if (fit) fold.shrinkage = fit->summary;
    Result<Ranking> ranking = rank(grid, scores, by, fit ? &*fit : nullptr);
    if (!ranking) return std::unexpected(std::move(ranking.error()));
    const std::optional<std::size_t> best = best_of(ranking->keys, by.better());
    if (!best) return false;
    fold.winner = *best;
    if (by.smoothing) fold.smoothed = ranking->smoothed[fold.winner];
    fold.choices = std::move(ranking->choices);
    fold.passes_over_better = earned && passes_over_better(scores, *earned, ranking->keys, fold.winner);
    return true;
}

// What goes on where a fold has nothing to choose by: the point of the fold before it, or the first that has ruined
// nobody.
std::size_t unchosen(const Scores& scores, std::size_t before) {
    if (!scores.is_ruined(before)) return before;
    for (std::size_t point = 0; point < scores.points(); ++point) {
        if (!scores.is_ruined(point)) return point;
    }
    return before;
}

// Some bars of a run, which is gone.
class Stretch {
public:
    explicit Stretch(const RunSlice& run)
        : run_(run),
          equity_(run.equity.begin(), run.equity.end()),
          fills_(run.fills.begin(), run.fills.end()) {}

    RunSlice run() const {
        RunSlice run = run_;
        run.equity = equity_;
        run.fills = fills_;
        return run;
    }

private:
    RunSlice run_;
    std::vector<double> equity_;
    std::vector<BarFill> fills_;
};

// Runs once more what was chosen, for the documents and the equity of its folds.
class Winners {
public:
    Winners(const Trials& trials, const Clock& clock, std::vector<FoldResult>& folds)
        : trials_(trials), clock_(clock), folds_(folds), stretches_(folds.size()) {
        for (std::size_t fold = 0; fold < folds.size(); ++fold) {
            folds[fold].in_sample.resize(trials.members.size());
            folds[fold].out_of_sample.resize(trials.members.size());
            stretches_[fold].resize(trials.members.size());
            for (std::size_t member = 0; member < trials.members.size(); ++member) {
                for (const std::size_t point : {folds[fold].winner, folds[fold].traded_by(member)}) {
                    std::vector<std::size_t>& uses = uses_[{point, member}];
                    if (uses.empty() || uses.back() != fold) uses.push_back(fold);
                }
            }
        }
    }

    SearchStatus run(const std::atomic<bool>& stop) {
        std::vector<Trials::Pair> pairs;
        for (const auto& [pair, folds] : uses_) pairs.push_back(pair);
        const auto run = [&](const Trials::Pair& pair) -> Status {
            const Result<RunReport> report = trials_.run(pair, stop);
            if (!report) return std::unexpected(report.error());
            Slicer slicer(*report);
            Beginner beginner(trials_.account, trials_.members[pair.member].market);
            for (const std::size_t fold : uses_.at(pair)) judge(fold, pair, slicer, beginner);
            return {};
        };
        return trials_.each(
            pairs.size(), [&](std::size_t i) { return pairs[i]; }, run, stop);
    }

    // Of a member, fold after fold.
    RunReport composite(std::size_t member) const {
        Follower account(trials_.members[member].market, trials_.account);
        std::optional<std::size_t> followed;
        for (std::size_t fold = 0; fold < folds_.size(); ++fold) {
            if (!stretches_[fold][member]) continue;
            const RunSlice run = stretches_[fold][member]->run();
            const std::size_t point = folds_[fold].traded_by(member);
            if (followed != point) account.turn_to(run);
            account.follow(run);
            followed = point;
        }
        return account.report();
    }

private:
    void judge(std::size_t number, const Trials::Pair& pair, Slicer& slicer, Beginner& beginner) {
        FoldResult& fold = folds_[number];
        const BarRange in_sample = clock_.bars_of(pair.member, fold.range.in_sample),
                       out_of_sample = clock_.bars_of(pair.member, fold.range.out_of_sample);
        // A single stream tells of an empty window, too. A member of a panel is then not there.
        if (fold.winner == pair.point && (in_sample.size() > 0 || !trials_.is_panel)) {
            slicer.go_to(in_sample.start);
            const RunSlice slice = Slicer(slicer).cut(in_sample.start, in_sample.end);
            fold.in_sample[pair.member] = metrics_of(beginner.follow(slice), trials_.metrics);
        }
        if (fold.traded_by(pair.member) == pair.point && out_of_sample.size() > 0) {
            const RunSlice slice = Slicer(slicer).cut(out_of_sample.start, out_of_sample.end);
            fold.out_of_sample[pair.member] = metrics_of(beginner.follow(slice), trials_.metrics);
            stretches_[number][pair.member] = Stretch(slice);
        }
    }

    const Trials& trials_;
    const Clock& clock_;
    std::vector<FoldResult>& folds_;
    std::map<Trials::Pair, std::vector<std::size_t>> uses_;       // the folds that need a run
    std::vector<std::vector<std::optional<Stretch>>> stretches_;  // of each fold, those of the members
};

Result<Clock> clock_of(const Trials& trials, std::uint64_t readiness) {
    if (trials.is_panel) return Clock::of_panel(trials.members, readiness);
    return Clock::of_stream(trials.members.front().market.bars().size(), readiness);
}

Result<std::vector<Fold>> folds_of(const Trials& trials, const Clock& clock, const FoldSizes& sizes) {
    Result<std::vector<Fold>> folds = lay_out_folds(clock.size(), clock.skipped(), sizes);
    if (folds || !trials.is_panel) return folds;
    return within(
        fill("pooled walkforward over {} members on a shared clock of {} bars (the union of every member's, of "
             "which {} are the readiness prefix): ",
             trials.members.size(), clock.size(), clock.skipped()),
        std::move(folds));
}

// The bytes that the scores of a point take, over as many folds as there can be.
std::size_t bytes_a_point(const Trials& trials, const FoldSizes& sizes) {
    std::size_t bytes = sizeof(MaybeReal);
    for (const PanelMember& member : trials.members) {
        bytes +=
            member.market.bars().size() / std::max<std::uint64_t>(sizes.out_of_sample, 1) * sizeof(MaybeReal);
    }
    return bytes;
}

std::unexpected<Refusal> nothing_to_choose_by(Metric metric) {
    return refuse(fill(
        "`best_by` names `{}`, which has no value in any fold, whatever the grid point: there is nothing to choose by",
        metric.row().key));
}

// The choices of all folds, each by what it knows.
SearchStatus choose_all(const Trials& trials, const RankBy& by, WalkForward& walk,
                        const std::atomic<bool>& stop) {
    std::vector<Fold> ranges;
    for (const FoldResult& fold : walk.folds) ranges.push_back(fold.range);
    FoldScores scores(trials, walk.clock, ranges, by);
    if (SearchStatus status = scores.fill(stop); !status) return status;
    if (!scores.any()) return nothing_to_choose_by(by.metric);
    std::vector<Result<bool>> chosen(walk.folds.size());
    const auto choose_in = [&](std::size_t fold) {
        chosen[fold] = choose(trials.grid, scores[fold], scores.earned(fold), by, walk.folds[fold]);
    };
    parallel_for(chosen.size(), stop, choose_in, trials.most_threads);
    for (std::size_t fold = 0; fold < chosen.size(); ++fold) {
        if (!chosen[fold]) return std::unexpected(std::move(chosen[fold].error()));
        if (*chosen[fold]) continue;
        ++walk.unchosen;
        const std::size_t before = fold > 0 ? walk.folds[fold - 1].winner : 0;
        walk.folds[fold].winner = unchosen(scores[fold], before);
        if (fold > 0 && walk.folds[fold].winner == before)
            walk.folds[fold].choices = walk.folds[fold - 1].choices;
    }
    walk.shrinkage = scores.shrinkage();
    return {};
}

}  // namespace

std::size_t FoldResult::traded_by(std::size_t member) const {
    return member < choices.size() ? choices[member].value_or(winner) : winner;
}

std::optional<PanelBreadth> WalkForward::breadth() const {
    std::vector<KeyedSeries> series(composites.size());
    for (std::size_t member = 0; member < composites.size(); ++member) {
        for (const FoldResult& fold : folds) {
            const BarRange bars = clock.bars_of(member, fold.range.out_of_sample);
            const auto times = clock.times_of(member).subspan(bars.start, bars.size());
            series[member].keys.insert(series[member].keys.end(), times.begin(), times.end());
        }
        const RunReport& composite = composites[member];
        per_bar_returns(composite.equity_curve, composite.initial_equity, series[member].values);
    }
    return breadth_of(series, 30);
}

SearchResult<WalkForward> walk_forward(const Trials& trials, const std::optional<RankBy>& best_by,
                                       const FoldSizes& sizes, const std::atomic<bool>& stop) {
    Status status = trials.check();
    if (status && best_by && is_cost(best_by->metric)) status = nothing_to_choose_by(best_by->metric);
    if (status) status = trials.grid.expect_room(bytes_a_point(trials, sizes));
    if (status && trials.is_panel) status = check_times(trials.members);
    if (!status) return std::unexpected(std::move(status.error()));

    const SearchResult<std::uint64_t> readiness = readiness_of(trials, stop);
    if (!readiness) return std::unexpected(readiness.error());
    Result<Clock> clock = clock_of(trials, *readiness);
    if (!clock) return std::unexpected(std::move(clock.error()));
    const Result<std::vector<Fold>> folds = folds_of(trials, *clock, sizes);
    if (!folds) return std::unexpected(folds.error());

    WalkForward walk{trials.grid, trials.names(), trials.keys(), sizes, std::move(*clock), {}, {}, {}};
    for (const Fold& fold : *folds) walk.folds.push_back({fold, 0});
    if (best_by) {
        if (SearchStatus chosen = choose_all(trials, *best_by, walk, stop); !chosen) {
            return std::unexpected(std::move(chosen.error()));
        }
    }
    Winners winners(trials, walk.clock, walk.folds);
    if (SearchStatus run = winners.run(stop); !run) return std::unexpected(std::move(run.error()));
    for (std::size_t member = 0; member < trials.members.size(); ++member) {
        walk.composites.push_back(winners.composite(member));
        walk.judged.push_back(metrics_of(walk.composites.back(), trials.metrics));
    }
    return walk;
}

}  // namespace torvex
