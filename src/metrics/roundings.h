// An equity is off by a few roundings on every bar. What they alone make of it is no return and no drawdown, or an
// account that never lost anything would have ratios of 10^15.
#pragma once

#include <limits>

#include "indicators/movement.h"

namespace torvex {

inline constexpr double kFewRoundings = 16 * std::numeric_limits<double>::epsilon();

// What an equity has changed by, as a share of what it was before.
inline double change(double before, double after) {
    const double share = (after - before) / before;
    return value_if(!(std::fabs(share) <= kFewRoundings), share);  // a NaN stays one
}

// What an equity has to be below in order to have fallen.
inline double without_roundings(double equity) { return equity - kFewRoundings * std::fabs(equity); }

}  // namespace torvex
