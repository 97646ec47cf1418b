// How far a price moved from one bar to the next. A step from or to a price that is not finite is no movement, so
// that one bad price neither counts as a rise nor its correction as a fall.
#pragma once

#include <cmath>

namespace torvex {

inline double movement(double from, double to) {
    const double distance = to - from;
    return std::isfinite(distance) ? distance : 0.0;
}

}  // namespace torvex
