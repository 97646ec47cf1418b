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
        return high && low ? MaybeReal(below_top(*high, *low, bar.close)) : MaybeReal();
    }
    void push_all(const Slice<Candle>& bars, MaybeReal* outputs) {
        double high[kSlice], low[kSlice];
        highest.update_all(
            bars.size(), [&](std::size_t i) { return bars[i]->high; }, high);
        lowest.update_all(
            bars.size(), [&](std::size_t i) { return bars[i]->low; }, low);
        for (std::size_t i = 0; i < bars.size(); ++i) outputs[i] = below_top(high[i], low[i], bars[i]->close);
    }
    bool is_full() const { return highest.is_full(); }
    Readiness readiness(Readiness source) const { return source.then(highest.period() - 1); }
    static constexpr auto fields() {
        return std::tuple{state("highest", &WilliamsR::highest), state("lowest", &WilliamsR::lowest)};
    }

private:
    static double below_top(double high, double low, double close) {
        return stands_still(low, high) ? 0.0 : (high - close) * -100.0 / (high - low);
    }
};

}  // namespace torvex
