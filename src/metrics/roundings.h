// Equities and average prices are off by a few roundings. What these alone make is no drawdown and no loss, or an
// account that never lost anything would have ratios of 10^15.
#pragma once

#include <cmath>
#include <limits>

namespace torvex {

inline constexpr double kFewRoundings = 16 * std::numeric_limits<double>::epsilon();

// For a share of an equity or of a price.
inline bool is_rounding(double share) { return std::fabs(share) <= kFewRoundings; }

}  // namespace torvex
