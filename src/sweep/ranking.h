// Which point of a grid is best. Every search goes this way: over single runs, over runs cut into windows, over
// panels, and over the folds of a walk-forward.
#pragma once

#include "sweep/scores.h"
#include "sweep/smoothing.h"

namespace torvex {

// What costs took off a run is known only to who runs it without them, too.
inline bool is_cost(Metric metric) { return metric.row().section() == "costs"; }

// What a metric has no value without, however much was earned: "a trade that lost". Null for those that need no loss.
const char* needed_losses(Metric metric);

struct RankBy {
    Metric metric;
    double risk_aversion = 0.0;               // what a deviation between the voices of a point costs it
    std::optional<Smoothing> smoothing = {};  // over the neighbours of a point
    bool shrink = false;                      // each member of a panel may choose a point of its own

    Better better() const { return metric.row().better; }
};

// A ranking as users ask for it: without the name of a metric there is none.
struct RankingRequest {
    std::optional<std::string> best_by = {};
    double risk_aversion = 0.0;
    std::optional<Smoothing> smoothing = {};
    bool shrink = false;

    // Refuses what makes no sense, for the grid or at all.
    Result<std::optional<RankBy>> read(const Grid& grid) const;
};

struct Ranking {
    std::vector<MaybeReal> keys;                      // the best of which is the best point
    std::vector<SmoothedKey> smoothed;                // what they were taken from; empty without smoothing
    std::vector<std::optional<std::size_t>> choices;  // each member's own point, where members choose
};

// Where members choose, `fit` is the decomposition of the scores, or null for scores that are too few for one. All
// points are then ranked as without.
Result<Ranking> rank(const Grid& grid, const Scores& scores, const RankBy& by, const Decomposition* fit);

// The best of the keys, if there is any; of equal ones the last.
std::optional<std::size_t> best_of(std::span<const MaybeReal> keys, Better better);

// The points, best first. Those that are equal keep their order, and those without a key come last.
std::vector<std::size_t> best_first(std::span<const MaybeReal> keys, Better better);

}  // namespace torvex
