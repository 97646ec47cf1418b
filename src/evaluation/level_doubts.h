// What a caller may not have meant by the levels that close his positions, as the fills of a run show.
#pragma once

#include "evaluation/outcome_doubts.h"

namespace torvex {

Doubts passed_levels(const EndedRun& run);
Doubts passed_spreads(const EndedRun& run);

}  // namespace torvex
