// What a caller may not have meant by the numbers in his rules: percent where a fraction is meant, or a share of a price
// where the price is.
#pragma once

#include "evaluation/run_doubts.h"

namespace torvex {

Doubts odd_sizes(const BegunRun& run);
Doubts odd_levels(const BegunRun& run);
Doubts far_stops(const BegunRun& run);
Doubts chasing_levels(const BegunRun& run);
Doubts vain_spreads(const BegunRun& run);

// Of recipes for sizes, and of ratios of a year.
Doubts sizes_in_percent(const BegunRun& run);
Doubts odd_years(const BegunRun& run);
std::string doubt_about_percent(std::string_view number);

// Of signals that no bar can change.
Doubts vain_comparisons(const BegunRun& run);
extern const char* const kComparesInVain;

}  // namespace torvex
