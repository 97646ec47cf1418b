// How a running sum forgets what has left its window. Adding and subtracting leaves rounding errors behind, as large as
// the sum was at its largest: nothing beside such values, and mere noise beside values a million times smaller. So a sum
// that has shrunk to less than a 64th of its largest is added up anew. Ordinary series keep the bits that they have.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "base/json.h"

namespace torvex {

// The largest that a running sum has been since it was last added up. Only its power of two: so hardly any saved state has
// to tell it, and integers cost each bar less than reals.
class LargestSum {
public:
    void follow(double sum) { largest_ = std::max(largest_, size_of(sum)); }
    // Whether the sum, as it is now, has to be added up anew. One that isn't finite overflows here, and always has to.
    bool dwarfs(double sum) {
        follow(sum);
        return size_of(sum) + k64Times < largest_;
    }
    // Of a sum that was added up anew.
    void restart(double sum) { largest_ = size_of(sum); }

    // A saved state has it under a key where it is more than the sum itself.
    void save(Json::Object& state, const char* key, double sum) const {
        if (largest_ > size_of(sum)) state.emplace(key, std::bit_cast<double>(largest_ >> 1));
    }
    void load(const Json& state, const char* key, double sum) {
        const double* const largest = state[key].real();
        restart(largest ? *largest : sum);
        follow(sum);
    }

private:
    static constexpr std::uint64_t kExponent = std::uint64_t{0x7FF} << 53, k64Times = std::uint64_t{6} << 53;
    static std::uint64_t size_of(double sum) { return std::bit_cast<std::uint64_t>(sum) << 1 & kExponent; }

    std::uint64_t largest_ = 0;
};

// Whether it helps to add up anew now that a value has left. A sum that isn't finite stays so while the value is held that
// makes it so. Even a few values as large as this add up to infinity.
inline bool helps_to_add_up(double left, double sum) {
    return std::isfinite(sum) || !(std::fabs(left) <= 1e300);
}

// Whether a saved sum is that of its window. It isn't where it was not finite, and where an older version has saved the
// rounding errors of what had long left.
inline bool is_sum(double saved, double anew) { return std::fabs(saved - anew) <= 1e-9 * std::fabs(anew); }

}  // namespace torvex
