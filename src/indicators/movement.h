// How far a price moved from one bar to the next. A step from or to a price that is not finite is no movement,
// so that one bad price neither counts as a rise nor its correction as a fall.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

namespace torvex {

inline double movement(double from, double to) {
    const double distance = to - from;
    return std::isfinite(distance) ? distance : 0.0;
}

// The value, or 0. Written without a branch, because the processor cannot predict which of two prices is
// higher.
inline double value_if(bool holds, double value) {
    return std::bit_cast<double>(std::bit_cast<std::uint64_t>(value) & -std::uint64_t(holds));
}

}  // namespace torvex
