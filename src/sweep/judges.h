// What a sweep finds out about each point of its grid, and keeps.
#pragma once

#include "metrics/metrics.h"
#include "sweep/ranking.h"
#include "sweep/trials.h"

namespace torvex {

inline constexpr Metric kBefore = "run.initial_equity";  // what earlier windows have left to one

struct SweepSettings {
    std::vector<Metric> named = {};  // what users want to be told
    std::optional<RankBy> best_by = {};
    std::uint64_t window = 0;  // bars of which each is judged by itself; 0 for whole runs

    // Every point tells what is named, or everything. Of its windows no more is kept than is named or ranked by:
    // whole documents of a hundred windows would fill the memory.
    std::vector<Metric> columns() const;
    // The first is what they are ranked by. An amount of money has beside it what the window began with.
    std::vector<Metric> window_columns() const;
    bool asks_for_costs() const;
};

struct PooledMetric {
    MeanStd value;
    std::uint64_t defined, members;  // those that have the metric, and all of them
};

// What was found out about a point.
struct Judgement {
    // One for each member of a panel. That of a single run in windows holds the means of theirs.
    std::vector<Metrics> documents;
    // Of each member, window after window: the window's columns.
    std::vector<std::vector<MaybeReal>> windows = {};

    std::optional<PooledMetric> pooled(Metric metric) const;
    std::optional<std::uint64_t> ruin_bar() const;  // the first that any of them tells of
};

// Runs the points, and judges their runs.
class Judges {
public:
    Judges(const Trials& trials, const SweepSettings& settings);

    // Who speaks for a point: the members of a panel, or the windows of a single run.
    std::vector<Scores::Voice> voices() const;

    // What a point takes before it is judged, and in the end.
    Judgement room() const;
    std::size_t bytes_a_point() const;

    // One of the point's runs.
    Status judge(const Trials::Pair& pair, Judgement& judgement, const std::atomic<bool>& stop) const;

private:
    Metrics judged(RunSlice run) const;

    const Trials& trials_;
    std::optional<Trials> free_;  // the same on accounts without costs
    std::uint64_t window_;
    bool by_window_;            // and not by the whole run
    std::vector<Metric> kept_;  // of each window
    std::vector<Metric> read_;  // by anyone: the rest is not worked out
};

}  // namespace torvex
