// The reals that are no ordinary numbers.
#pragma once

#include <limits>

namespace torvex {

inline constexpr double nan = std::numeric_limits<double>::quiet_NaN();
inline constexpr double infinity = std::numeric_limits<double>::infinity();

}  // namespace torvex
