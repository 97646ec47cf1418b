// How a running sum forgets what has left its window. While it holds a value that is larger by far than the others, their
// last digits are lost, and they stay so: then it is added up anew. Ordinary series keep the bits that they have.
#pragma once

#include <array>
#include <cmath>
#include <functional>
#include <span>

namespace torvex {

inline constexpr double kHuge = 1e300;  // of such values a few add up to infinity

// Whether a value is not finite, or larger by far than the rest.
inline bool outweighs(double value, double rest) {
    const double far = std::fabs(rest) * 1e4;
    return !(std::fabs(value) <= (far < kHuge ? far : kHuge));
}

// Asked of what is left in the window, where the sum is outweighed: values may also have cancelled each other out.
template <class T, class Part = std::identity>
[[gnu::noinline]] bool outweighs_all(double value, std::array<std::span<const T>, 2> window, Part part = {}) {
    double largest = 0.0;
    for (const auto run : window) {
        for (const T& other : run) largest = std::fmax(largest, std::fabs(part(other)));
    }
    return outweighs(value, largest > 0.0 ? largest : kHuge);
}

// The sum of a window full of zeros when the next value comes: it still holds what rounding has left in it, which may be
// much beside that value.
inline double sum_of_zeros(double sum, double next) {
    return next != 0.0 && !(std::fabs(sum) <= 1e-10 * std::fabs(next)) ? 0.0 : sum;
}

}  // namespace torvex
