// What a caller may not have meant by a search. It ends with a plausible choice all the same.
#pragma once

#include "evaluation/bar_doubts.h"
#include "sweep/sweep.h"
#include "sweep/walk_forward.h"

namespace torvex {

Doubts doubts_about(const Sweep& sweep);
Doubts doubts_about(const WalkForward& walk, const std::optional<RankBy>& best_by);

// What runs of a search's choice would tell: of its winner, or of a member's own point. Of a panel it is the member of which
// most is to be told.
Doubts doubts_about_choice(const Trials& trials, std::size_t winner,
                           std::span<const std::optional<std::size_t>> choices, const std::atomic<bool>& stop);

}  // namespace torvex
