// Below which variance the values of a window count as equal.
#pragma once

namespace torvex {

// Dividing by a smaller one would give mostly rounding errors.
inline constexpr double kLeastVariance = 1e-12;

}  // namespace torvex
