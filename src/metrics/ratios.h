// Divisions, and what each gives where there is nothing to divide by.
#pragma once

#include "runtime/maybe.h"

namespace torvex {

// Nothing unless the denominator is a finite number above zero.
inline MaybeReal ratio(double numerator, double denominator) {
    if (!(denominator > 0.0) || std::isinf(denominator)) return {};
    return numerator / denominator;
}

// Nothing for no items.
inline MaybeReal mean_of(double sum, std::uint64_t count) {
    return count ? MaybeReal(sum / static_cast<double>(count)) : MaybeReal();
}

// 0 for no items.
inline double share_of(double part, std::uint64_t count) { return mean_of(part, count).value_or(0.0); }

inline MaybeReal percent(MaybeReal share) { return share ? MaybeReal(100.0 * *share) : share; }
inline double percent(double share) { return 100.0 * share; }
// 29 of 100 are 29 percent, while 100 times 0.29 is a little less.
inline double percent_of(std::uint64_t part, std::uint64_t all) {
    return share_of(100.0 * static_cast<double>(part), all);
}

}  // namespace torvex
