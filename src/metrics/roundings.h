// Equities and average prices are off by a few roundings. What they alone make is no return, no drawdown and no loss,
// or an account that never lost anything would have ratios of 10^15.
#pragma once

#include <limits>

#include "indicators/movement.h"

namespace torvex {

inline constexpr double kFewRoundings = 16 * std::numeric_limits<double>::epsilon();

// How far one value lies above another, as a share of that.
inline double change(double before, double after) {
    const double share = (after - before) / before;
    return value_if(!(std::fabs(share) <= kFewRoundings), share);  // a NaN stays one
}

// What an equity has to be below in order to have fallen.
inline double without_roundings(double equity) { return equity - kFewRoundings * std::fabs(equity); }

}  // namespace torvex
