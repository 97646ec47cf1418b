// How many of the newest samples are 0, as the volumes of a quiet market are.
#pragma once

#include <bit>
#include <cstdint>

#include "indicators/windows/ring.h"

namespace torvex {

// Rounding errors are all that running sums can hold of a window full of zeros, and would make a quiet bar busier than
// the quiet bars before it.
class ZeroRun {
public:
    ZeroRun() = default;
    explicit ZeroRun(const Ring<double>& window) {
        window.each([this](double x) { count(x); });
    }

    // Written without a branch, for samples of which the processor cannot predict whether they are 0.
    void count(double x) { length_ = (length_ + 1) * (x == 0.0); }
    bool fills(std::uint64_t period) const { return length_ >= period; }

    // Both at once, for samples that are seldom 0.
    bool fills(std::uint64_t period, double x) {
        if (std::bit_cast<std::uint64_t>(x) << 1 != 0) [[likely]] {  // costs less than to compare reals
            length_ = 0;
            return false;
        }
        return ++length_ >= period;
    }

private:
    std::uint64_t length_ = 0;
};

}  // namespace torvex
