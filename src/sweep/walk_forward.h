// A grid validated on bars that its choices have never seen. Each fold chooses on one window of the bars and
// trades its choice on the next.
#pragma once

#include "metrics/metrics.h"
#include "sweep/clock.h"
#include "sweep/ranking.h"

namespace torvex {

struct FoldResult {
    Fold range;  // on the clock
    std::size_t winner;
    bool passes_over_better = false;               // a point that can't be ranked had earned more
    std::optional<SmoothedKey> smoothed = {};      // what the winner was chosen by, where keys were smoothed
    std::optional<PanelShrinkage> shrinkage = {};  // of a panel whose members choose
    // Their own points; none for those that trade the winner.
    std::vector<std::optional<std::size_t>> choices = {};

    // What the winner was worth to each member in sample, and to each what it then traded. None for a member that
    // has no bars there.
    std::vector<std::optional<Metrics>> in_sample = {}, out_of_sample = {};

    std::size_t traded_by(std::size_t member) const;
};

struct WalkForward {
    Grid grid;
    std::vector<std::string> members;  // of the panel; none for a single stream
    std::vector<Params> keys;          // what each of them has beside the values of a point
    FoldSizes sizes;
    Clock clock;
    std::vector<FoldResult> folds;
    std::vector<RunReport> composites;  // of each member, as one account out of sample
    std::vector<Metrics> judged;        // what each of them was worth
    std::size_t unchosen = 0;  // folds that had nothing to choose by, and went on with the choice before
    // With the folds as replicates: a look back, by which no fold chose.
    std::optional<PanelShrinkage> shrinkage = {};

    // How many independent cases the composites' returns are worth.
    std::optional<PanelBreadth> breadth() const;
};

SearchResult<WalkForward> walk_forward(const Trials& trials, const std::optional<RankBy>& best_by,
                                       const FoldSizes& sizes, const std::atomic<bool>& stop);

}  // namespace torvex
