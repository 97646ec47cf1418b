// Where a window has no spread to divide by.
#pragma once

namespace torvex {

// A quotient by a smaller variance would be noise, whatever the scale of the values.
inline constexpr double kLeastVariance = 1e-12;

}  // namespace torvex
