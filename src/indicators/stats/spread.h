// What the statistics of spread have in common.
#pragma once

#include <cstddef>

namespace torvex {

// Where a quotient by a variance would be noise: below this, whatever the scale of the values.
inline constexpr double kLeastVariance = 1e-12;

// The sum of term(slot) over the slots in four interleaved parts, which the processor adds side by side.
double sum_in_four_parts(std::size_t slots, auto term) {
    double part[4] = {};
    std::size_t i = 0;
    for (; i + 4 <= slots; i += 4) {
        for (std::size_t k = 0; k < 4; ++k) part[k] += term(i + k);
    }
    for (; i < slots; ++i) part[0] += term(i);
    return (part[0] + part[1]) + (part[2] + part[3]);
}

}  // namespace torvex
