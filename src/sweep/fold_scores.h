// What each fold of a walk-forward ranks the grid by. The folds are known before the runs, so of a run no more has to
// stay than these few values.
#pragma once

#include "metrics/run_facts.h"
#include "sweep/clock.h"
#include "sweep/follower.h"
#include "sweep/ranking.h"

namespace torvex {

class FoldScores {
public:
    FoldScores(const Trials& trials, const Clock& clock, std::span<const Fold> folds, const RankBy& by);

    // Runs everything.
    SearchStatus fill(const std::atomic<bool>& stop);

    const Scores& operator[](std::size_t fold) const { return scores_[fold]; }
    // What the points have earned in a fold, where who has lost nothing can't be ranked; else null.
    const Scores* earned(std::size_t fold) const { return earned_.empty() ? nullptr : &earned_[fold]; }
    bool any() const { return std::ranges::any_of(scores_, &Scores::any); }

    // Whether the members want the same, over the whole run: each fold is one more look at every pair.
    std::optional<PanelShrinkage> shrinkage() const;

private:
    void note(const RunReport& report, const Trials::Pair& pair);
    MaybeReal value_of(const RunSlice& slice) const;

    const Trials& trials_;
    const RankBy& by_;
    std::vector<std::vector<BarRange>> ranges_;  // of each fold, the bars of each member
    std::vector<Scores> scores_, earned_;
};

}  // namespace torvex
