#include "sweep/sweep.h"

#include <algorithm>
#include <numeric>

#include "metrics/run_slice.h"

namespace torvex {
namespace {

// A run, and its twin on an account without costs where that was asked for.
struct Runs {
    RunReport run;
    std::optional<RunReport> free = {};
    std::vector<double> slippage = {};  // what it had taken from the run before each bar, and in the end
};

// Cuts both at the same bars, each time further on.
class Cuts {
public:
    explicit Cuts(const Runs& runs) : runs_(runs), run_(runs.run) {
        if (runs.free) free_.emplace(*runs.free);
    }

    RunSlice cut(std::uint64_t start, std::uint64_t end) {
        RunSlice slice = run_.cut(start, end);
        if (!free_) return slice;
        const double slippage = runs_.slippage[end] - runs_.slippage[start];
        CostsPaid& paid = slice.costs.emplace(CostsPaid{0.0, slippage, free_->cut(start, end).total_return()});
        for (const BarFill& fill : slice.fills) paid.commission += fill.fill.commission;
        return slice;
    }

private:
    const Runs& runs_;
    Slicer run_;
    std::optional<Slicer> free_;
};

// A thread keeps its arrays from one run to the next.
Metrics judged(RunSlice run, const MetricSettings& settings) {
    static thread_local RunFacts facts;
    facts.turn_to(std::move(run), settings);
    return metrics_of(facts);
}

// The windows of a run one after the other: other threads work on other points.
std::vector<WindowMetrics> windows_of(const Runs& runs, std::uint64_t length, const MetricSettings& settings) {
    std::vector<WindowMetrics> windows;
    Cuts cuts(runs);
    const std::uint64_t bars = runs.run.equity_curve.size();
    for (std::uint64_t start = 0; start < bars; start += length) {
        const std::uint64_t end = start + std::min(length, bars - start);
        windows.push_back({judged(cuts.cut(start, end), settings), start, end - 1});
    }
    return windows;
}

std::size_t windows_in(std::size_t bars, std::uint64_t length) {
    return length ? bars / length + (bars % length > 0) : 0;
}

// Where the judgements of a sweep come from.
class Judges {
public:
    Judges(const Trials& trials, const SweepSettings& settings) : trials_(trials), window_(settings.window) {
        by_window_ = window_ > 0 && !trials.is_panel;
        voices_ =
            by_window_ ? windows_in(trials.members[0].market.bars().size(), window_) : trials.members.size();
        if (settings.with_costs) free_.emplace(trials).account.costs = {};
    }

    std::size_t voices() const { return voices_; }
    std::size_t bytes_a_point() const {
        std::size_t windows = 0;
        for (const PanelMember& member : trials_.members) {
            windows += windows_in(member.market.bars().size(), window_);
        }
        return voices_ * sizeof(Judgement) + (by_window_ ? 0 : windows * sizeof(WindowMetrics));
    }

    // One run of a point, with the places for what is said of it.
    Status judge(const Trials::Pair& pair, std::span<Judgement> voices, const std::atomic<bool>& stop) const {
        std::vector<double> slippage;
        Result<RunReport> report = trials_.run(pair, stop, free_ ? &slippage : nullptr);
        if (!report) return std::unexpected(std::move(report.error()));
        Runs runs{.run = std::move(*report), .slippage = std::move(slippage)};
        if (free_) {
            Result<RunReport> free = free_->run(pair, stop);
            if (!free) return std::unexpected(std::move(free.error()));
            runs.free = std::move(*free);
        }
        std::vector<WindowMetrics> windows;
        if (window_ > 0) windows = windows_of(runs, window_, trials_.metrics);
        if (!by_window_) {
            const std::uint64_t bars = runs.run.equity_curve.size();
            voices[pair.member] = {judged(Cuts(runs).cut(0, bars), trials_.metrics), 0, std::move(windows)};
            return {};
        }
        for (std::size_t i = 0; i < windows.size(); ++i) voices[i] = {windows[i].metrics, windows[i].start_bar};
        return {};
    }

private:
    const Trials& trials_;
    std::uint64_t window_;
    bool by_window_;  // and not by the whole run
    std::size_t voices_;
    std::optional<Trials> free_;
};

// --- ranking ------------------------------------------------------------------------------------------------

MaybeReal finite(MaybeReal value) { return value ? if_finite(*value) : value; }

Scores scores_of(const Sweep& sweep, Metric metric) {
    std::vector<Scores::Voice> voices;
    for (const Judgement& judgement : sweep.judgements[0]) {
        Scores::Voice& voice = voices.emplace_back(static_cast<std::uint64_t>(*judgement.metrics["run.bars"]));
        for (const WindowMetrics& part : judgement.windows) {
            voice.parts.push_back(part.end_bar + 1 - part.start_bar);
        }
    }
    Scores scores(sweep.grid.size(), std::move(voices));
    for (std::size_t point = 0; point < sweep.grid.size(); ++point) {
        const std::vector<Judgement>& judgements = sweep.judgements[point];
        for (std::size_t voice = 0; voice < judgements.size(); ++voice) {
            const auto& [metrics, first_bar, parts] = judgements[voice];
            const std::span<MaybeReal> values = scores.of(point, voice);
            values[0] = finite(metrics[metric]);
            for (std::size_t part = 0; part < parts.size(); ++part) {
                values[1 + part] = finite(parts[part].metrics[metric]);
            }
            if (metrics["run.ruin_bar"]) scores.ruin(point, voice);
        }
    }
    return scores;
}

Status rank(Sweep& sweep, const RankBy& by) {
    const Scores scores = scores_of(sweep, by.metric);
    const std::optional<Decomposition> fit = sweep.members.empty() ? std::nullopt : scores.table().decompose();
    if (fit) {
        sweep.shrinkage = fit->summary;
        sweep.demeaned = demeaned_scores(*fit);
        if (by.shrink) sweep.searches = selection_breadth(*fit);
    }
    Result<Ranking> ranking = rank(sweep.grid, scores, by, by.shrink && fit ? &*fit : nullptr);
    if (!ranking) return std::unexpected(std::move(ranking.error()));
    if (by.smoothing) {
        sweep.plateau = plateau_size(sweep.grid, ranking->smoothed, by.better(), by.smoothing->scales);
    }
    sweep.ranked = std::ranges::count_if(ranking->keys, &MaybeReal::has_value);
    sweep.rows = best_first(ranking->keys, by.better());
    sweep.smoothed = std::move(ranking->smoothed);
    sweep.choices = std::move(ranking->choices);
    return {};
}

}  // namespace

// --- what is told of a point --------------------------------------------------------------------------------

std::optional<PooledMetric> Sweep::pooled(std::size_t point, Metric metric) const {
    std::vector<double> values;
    for (const Judgement& judgement : judgements[point]) {
        if (judgement.metrics[metric]) values.push_back(*judgement.metrics[metric]);
    }
    const std::optional<MeanStd> pooled = mean_std(values);
    return pooled ? std::optional(PooledMetric{*pooled, values.size(), judgements[point].size()})
                  : std::nullopt;
}

std::optional<std::uint64_t> Sweep::ruin_bar(std::size_t point) const {
    for (const Judgement& judgement : judgements[point]) {
        const MaybeReal bar = judgement.metrics["run.ruin_bar"];
        if (bar) return judgement.first_bar + static_cast<std::uint64_t>(*bar);
    }
    return std::nullopt;
}

// --- the sweep ----------------------------------------------------------------------------------------------

SearchResult<Sweep> sweep(const Trials& trials, SweepSettings settings, const std::atomic<bool>& stop) {
    const Judges judges(trials, settings);
    Status status = trials.check();
    if (status) status = trials.grid.expect_room(judges.bytes_a_point());
    if (status && judges.voices() == 0) {
        status = refuse(
            "optimize: first grid point produced no metrics document — the strategy may not run over the "
            "provided data (empty snapshot stream?)");
    }
    if (!status) return std::unexpected(std::move(status.error()));

    Sweep sweep{trials.grid, trials.names(), std::move(settings), {}, {}};
    sweep.judgements.resize(trials.grid.size());
    // All at once it would keep an interruption waiting. It is too little for more than one thread.
    const auto make_room = [&](std::size_t point) { sweep.judgements[point].resize(judges.voices()); };
    parallel_for(trials.grid.size(), stop, make_room, 1);
    const auto judge = [&](const Trials::Pair& pair) {
        return judges.judge(pair, sweep.judgements[pair.point], stop);
    };
    if (SearchStatus judged = trials.each(judge, stop); !judged) {
        return std::unexpected(std::move(judged.error()));
    }

    sweep.rows.resize(trials.grid.size());
    std::iota(sweep.rows.begin(), sweep.rows.end(), 0);
    if (sweep.settings.best_by) status = rank(sweep, *sweep.settings.best_by);
    if (!status) return std::unexpected(std::move(status.error()));
    return sweep;
}

}  // namespace torvex
