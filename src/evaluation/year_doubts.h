// What a caller may not have meant by the number of bars that he counts for a year, or by what one earns without risk.
#pragma once

#include "evaluation/bar_doubts.h"

namespace torvex {

// How many bars a year has, by the times of the first and the last of them.
std::optional<double> bars_a_year(std::size_t bars, std::optional<Timestamp> first,
                                  std::optional<Timestamp> last);
std::optional<double> bars_a_year(std::span<const Snapshot> bars);

// Where the times of the bars say that they are twice as many, or half. Every ratio of a year is wrong by that.
inline constexpr const char* kRatiosOfYear =
    "the Sharpe ratio and all else that is told by the year depend on it";
Doubts doubts_about_year(std::size_t bars, std::optional<double> found, double bars_per_year,
                         const char* what_depends = kRatiosOfYear);
Doubts doubts_about_year(std::span<const Snapshot> bars, double bars_per_year);

// Where it is percent.
Doubts doubts_about_rate(double risk_free_rate);

}  // namespace torvex
