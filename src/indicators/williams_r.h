// Williams %R: how far the close lies below the highest high of the last `period` bars, from 0 at the top of
// their range to -100 at its bottom.
#pragma once

#include "indicators/movement.h"
#include "indicators/windows/window_extreme.h"
#include "runtime/operator.h"

namespace torvex {

struct WilliamsR {
    using Step = double(Candle);
    static constexpr Range spans{-100, 0};
    static constexpr bool keeps_value = true;
    WindowExtreme<Extreme::max> highest;
    WindowExtreme<Extreme::min> lowest;

    explicit WilliamsR(std::size_t period) : highest(period), lowest(period) {}

    MaybeReal push(const Candle& bar) {
        const MaybeReal high = highest.update(bar.high), low = lowest.update(bar.low);
        if (!high || !low) return {};
        return stands_still(*low, *high) ? 0.0 : (*high - bar.close) * -100.0 / (*high - *low);
    }
    Readiness readiness(Readiness source) const { return source.then(highest.period() - 1); }
    static constexpr auto fields() {
        return std::tuple{state("highest", &WilliamsR::highest), state("lowest", &WilliamsR::lowest)};
    }
};

}  // namespace torvex
