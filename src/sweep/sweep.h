// Every point of a grid judged over the same bars, the best first.
#pragma once

#include "sweep/judges.h"
#include "sweep/plateau.h"
#include "sweep/readiness.h"

namespace torvex {

struct Sweep {
    Grid grid;
    std::vector<std::string> members;  // of the panel; none for a single stream
    std::vector<Params> keys;          // what each of them has beside the values of a point
    SweepSettings settings;
    std::vector<Judgement> judgements;  // of each point
    std::vector<std::size_t> rows;      // the points in their order
    std::uint64_t bars = 0;             // of the first member
    Waiting waiting = {};

    // Of a ranked sweep alone, and for each point or member where there are several.
    std::size_t ranked = 0;        // points with a value to rank them by; the others come last
    bool hangs_on_growth = false;  // had all windows begun with the same money, another were the best
    std::vector<SmoothedKey> smoothed = {};
    std::optional<std::size_t> plateau = {};
    std::vector<std::optional<DemeanedScore>> demeaned = {};
    std::optional<PanelShrinkage> shrinkage = {};
    std::optional<PanelBreadth> searches = {};             // what the members' own choices amount to
    std::vector<std::optional<std::size_t>> choices = {};  // the members' own points
};

SearchResult<Sweep> sweep(const Trials& trials, SweepSettings settings, const std::atomic<bool>& stop);

}  // namespace torvex
