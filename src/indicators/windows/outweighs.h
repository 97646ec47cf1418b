// How a running sum forgets what has left its window. While it holds a value that is larger by far than the others, their
// last digits are lost, and they stay so: then it is added up anew. Ordinary series keep the bits that they have.
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <functional>
#include <span>

namespace torvex {

// Whether a value may be larger by far than the sum that it has left, some 8000 times. Compares the bits, which costs each
// bar less than to compare reals. A sum that isn't finite overflows here, and is always in doubt.
inline bool may_outweigh(double value, double sum) {
    const auto size = [](double real) { return std::bit_cast<std::uint64_t>(real) << 1; };
    constexpr std::uint64_t by_far = std::uint64_t{13} << 53;
    return size(value) > size(sum) + by_far;
}

// Then what is left in the window is asked itself, for values may also have cancelled each other out.
template <class T, class Part = std::identity>
[[gnu::noinline]] bool outweighs(double value, double sum, std::array<std::span<const T>, 2> window,
                                 Part part = {}) {
    if (!(std::fabs(value) <= 1e300)) return true;  // even a few such values add up to infinity
    if (!std::isfinite(sum)) return false;          // because of one that is still there
    double largest = 0.0;
    for (const auto run : window) {
        for (const T& other : run) largest = std::fmax(largest, std::fabs(part(other)));
    }
    return largest > 0.0 && may_outweigh(value, largest);
}

// The sum of a window full of zeros when the next value comes: it still holds what rounding has left in it, which may be
// much beside that value.
inline double sum_of_zeros(double sum, double next) {
    return next != 0.0 && !(std::fabs(sum) <= 1e-10 * std::fabs(next)) ? 0.0 : sum;
}

}  // namespace torvex
