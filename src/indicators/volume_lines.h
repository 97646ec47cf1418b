// Running totals of volume, counted from the first bar: what matters is where they go, not where they stand. A
// bar whose volume or prices are not finite leaves the total as it was.
#pragma once

#include "indicators/movement.h"
#include "runtime/operator.h"

namespace torvex {

// On-balance volume: the volume of rising bars less that of falling ones.
struct Obv {
    using Step = double(Candle);
    static constexpr bool reads_volume = true;
    // Not a MaybeReal like the total: the compiler would load and store the two as one pair, and each bar would
    // wait for the store of the last.
    std::optional<double> previous_close;
    MaybeReal total;

    MaybeReal push(const Candle& bar) {
        const double before = std::exchange(previous_close, bar.close).value_or(bar.close);
        if (!std::isfinite(bar.volume)) [[unlikely]]
            return bar.volume;
        const double move = movement(before, bar.close);
        // Written without a branch, because the processor cannot predict whether a price rises.
        const int direction = (move > 0.0) - (move < 0.0);
        return total = total ? *total + direction * bar.volume : bar.volume;
    }
    MaybeReal value() const { return total; }
    static constexpr auto fields() {
        return std::tuple{state("prev_close", &Obv::previous_close), state("value", &Obv::total)};
    }
};

// The accumulation/distribution line: volume counts as far as the bar closed above its middle, and against the
// total as far as it closed below.
struct Ad {
    using Step = double(Candle);
    static constexpr bool keeps_value = true, reads_volume = true;
    double total = 0.0;

    MaybeReal push(const Candle& bar) {
        const double range = bar.high - bar.low;
        if (range == 0.0) return total;
        const double flow = ((bar.close - bar.low) - (bar.high - bar.close)) / range * bar.volume;
        if (!std::isfinite(flow)) [[unlikely]]
            return flow;
        return total = total + flow;
    }
    // A total that was saved as null starts afresh.
    void loaded() {
        if (std::isnan(total)) total = 0.0;
    }
    static constexpr auto fields() { return std::tuple{gappy_state("cumulative", &Ad::total)}; }
};

}  // namespace torvex
