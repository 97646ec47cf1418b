// What a caller may not have meant by the numbers in his rules: percent where a fraction is meant, or a share of a price
// where the price is.
#pragma once

#include "evaluation/run_doubts.h"

namespace torvex {

Doubts odd_sizes(const BegunRun& run);
Doubts odd_levels(const BegunRun& run);

}  // namespace torvex
