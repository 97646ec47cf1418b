// True range: how far a bar moved, with the gap from the last close before it.
#pragma once

#include "runtime/operator.h"

namespace torvex {

// Unlike std::fmax it takes the second where one of the two is NaN.
constexpr double larger(double first, double second) { return first > second ? first : second; }

inline double true_range(const Candle& bar, double previous_close) {
    const double range = bar.high - bar.low;
    return larger(larger(range, std::fabs(bar.high - previous_close)), std::fabs(bar.low - previous_close));
}

struct TrueRange {
    using Step = double(Candle);
    static constexpr bool keeps_value = true;
    MaybeReal previous_close;

    MaybeReal push(const Candle& bar) {
        const auto before = std::exchange(previous_close, bar.close);
        return before ? true_range(bar, *before) : bar.high - bar.low;
    }
    static constexpr auto fields() { return std::tuple{state("prev_close", &TrueRange::previous_close)}; }
};

}  // namespace torvex
