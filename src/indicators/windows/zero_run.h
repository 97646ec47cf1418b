// Windows full of zeros, as of the volumes of a quiet market.
#pragma once

#include <bit>
#include <cstdint>

namespace torvex {

// The newest samples that are 0. Rounding errors are all that running sums can hold of a window full of them, and
// would make a quiet bar busier than the quiet bars before it.
class ZeroRun {
public:
    // Whether the last `period` samples are 0, of which x is the newest.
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
