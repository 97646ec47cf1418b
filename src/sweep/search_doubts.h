// What a caller may not have meant by a search. It ends with a plausible choice all the same.
#pragma once

#include "evaluation/bar_doubts.h"
#include "sweep/sweep.h"
#include "sweep/walk_forward.h"

namespace torvex {

Doubts doubts_about(const Sweep& sweep);
Doubts doubts_about(const WalkForward& walk, const std::optional<RankBy>& best_by);

}  // namespace torvex
