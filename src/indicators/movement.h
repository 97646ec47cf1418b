// What counts as a movement of a price.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

namespace torvex {

// What part of a price its roundings may make up. Prices that lie closer together are equal, and distances between prices
// are, too: 1.1174 - 1.1173 is a little less than 1.1173 - 1.1172.
inline constexpr double kPriceRounding = 1e-12;

// Whether the extremes of a price are equal but for roundings, which those of an average go on having.
inline bool stands_still(double lowest, double highest) {
    const double largest = std::max(std::fabs(lowest), std::fabs(highest));
    return std::fabs(highest - lowest) <= 1e-9 * std::min(largest, std::numeric_limits<double>::max());
}

// How far a price moved from one bar to the next. A step from or to a price that is not finite is no movement,
// so that one bad price neither counts as a rise nor its correction as a fall.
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
