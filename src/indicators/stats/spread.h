// What the statistics of spread have in common.
#pragma once

#include <cstddef>

namespace torvex {

// Where a quotient by a variance would be noise: below this, whatever the scale of the values.
inline constexpr double kLeastVariance = 1e-12;

// The sum of term(slot) over the slots in four interleaved parts, which the processor adds side by side.
auto sum_in_four_parts(std::size_t slots, auto term) {
    decltype(term(slots)) a{}, b{}, c{}, d{};
    std::size_t i = 0;
    for (; i + 4 <= slots; i += 4) {
        a += term(i);
        b += term(i + 1);
        c += term(i + 2);
        d += term(i + 3);
    }
    for (; i < slots; ++i) a += term(i);
    return (a + b) + (c + d);
}

}  // namespace torvex
