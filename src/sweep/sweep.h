// Every point of a grid judged over the same bars, the best first.
#pragma once

#include "metrics/windows.h"
#include "sweep/plateau.h"
#include "sweep/ranking.h"
#include "sweep/trials.h"

namespace torvex {

struct SweepSettings {
    std::vector<Metric> columns;  // what is told of every point
    std::optional<RankBy> best_by = {};
    std::uint64_t window = 0;  // bars of which each is judged by itself; 0 for whole runs
    bool with_costs = false;   // what costs took is known only to who runs each point without them, too
};

// One of the voices that speak for a point: a run, a panel member's run with its windows, or a window of a single
// run.
struct Judgement {
    Metrics metrics;
    std::uint64_t first_bar = 0;
    std::vector<WindowMetrics> windows = {};
};

struct PooledMetric {
    MeanStd value;
    std::uint64_t defined, members;  // voices that have the metric, and all of them
};

struct Sweep {
    Grid grid;
    std::vector<std::string> members;  // of the panel; none for a single stream
    SweepSettings settings;
    std::vector<std::vector<Judgement>> judgements;  // of each point
    std::vector<std::size_t> rows;                   // the points in their order

    // Of a ranked sweep alone, and for each point or member where there are several.
    std::size_t ranked = 0;  // points with a value to rank them by; the others come last
    std::vector<SmoothedKey> smoothed = {};
    std::optional<std::size_t> plateau = {};
    std::vector<std::optional<DemeanedScore>> demeaned = {};
    std::optional<PanelShrinkage> shrinkage = {};
    std::optional<PanelBreadth> searches = {};             // what the members' own choices amount to
    std::vector<std::optional<std::size_t>> choices = {};  // the members' own points

    std::optional<PooledMetric> pooled(std::size_t point, Metric metric) const;
    std::optional<std::uint64_t> ruin_bar(std::size_t point) const;  // the first that any of them tells of
};

SearchResult<Sweep> sweep(const Trials& trials, SweepSettings settings, const std::atomic<bool>& stop);

}  // namespace torvex
