// Which parameters indicators take. A core refuses others with an InvariantFailure: whoever passes on what a
// user wrote asks here first, and words the refusal. Every period is at least 1.
#pragma once

#include <cmath>

#include "runtime/readiness.h"

namespace torvex {

// The base of a logarithm, and of the power that undoes it.
inline bool is_base(double base) { return std::isfinite(base) && base > 0.0 && base != 1.0; }

// The part of a window that a percentile lies above.
constexpr bool is_fraction(double part) { return part >= 0.0 && part <= 1.0; }

// What is traded until a volume bar or a dollar bar is complete.
inline bool is_threshold(double amount) { return std::isfinite(amount) && amount > 0.0; }

// A line through one point has no slope.
constexpr bool has_slope(std::uint64_t period) { return period >= 2; }

// The changes over `lag` bars that a variance ratio compares with those over one bar. A window must hold two of
// them that overlap.
constexpr bool is_longer_change(std::uint64_t lag) { return lag >= 2; }
constexpr bool holds_changes(std::uint64_t period, std::uint64_t lag) {
    return period >= saturating_add(lag, 2);
}

}  // namespace torvex
