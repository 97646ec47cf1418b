// Below which variance the values of a window count as equal.
#pragma once

#include <cstdint>

namespace torvex {

// Dividing by a smaller one would give mostly rounding errors.
inline constexpr double kLeastVariance = 1e-12;

// How often this thread has taken different values for equal ones. Cheap coins move by as little on most bars: whoever runs
// rules over them is warned.
inline thread_local std::uint64_t taken_for_equal = 0;

inline bool is_negligible(double variance) {
    if (variance < kLeastVariance) [[unlikely]]
        return taken_for_equal += variance > 0.0, true;
    return false;
}

}  // namespace torvex
