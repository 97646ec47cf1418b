// What a caller may not have meant by the number of bars that he counts for a year, or by what one earns without risk.
#pragma once

#include "evaluation/bar_doubts.h"

namespace torvex {

// Where the times of the bars say that they are twice as many, or half. Every ratio of a year is wrong by that.
Doubts doubts_about_year(std::span<const Snapshot> bars, double bars_per_year);

// Where it is percent.
Doubts doubts_about_rate(double risk_free_rate);

}  // namespace torvex
