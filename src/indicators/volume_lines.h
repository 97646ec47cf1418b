// Running totals of volume, counted from the first bar: what matters is where they go, not where they stand. A
// bar whose volume or prices are not finite leaves the total as it was.
#pragma once

#include "indicators/movement.h"
#include "runtime/operator.h"

namespace torvex {

// On-balance volume: the volume of rising bars less that of falling ones.
struct Obv {
    using Step = double(Candle);
    MaybeReal previous_close, total;

    MaybeReal push(const Candle& bar) {
        const double before = std::exchange(previous_close, bar.close).value_or(bar.close);
        const double move = movement(before, bar.close);
        double next = bar.volume;
        if (total) next = move > 0.0 ? *total + bar.volume : move < 0.0 ? *total - bar.volume : *total;
        if (std::isfinite(next)) total = next;
        return next;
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
    static constexpr bool keeps_value = true;
    double total = 0.0;

    MaybeReal push(const Candle& bar) {
        const double range = bar.high - bar.low;
        if (range == 0.0) return total;
        const double next = total + ((bar.close - bar.low) - (bar.high - bar.close)) / range * bar.volume;
        if (std::isfinite(next)) total = next;
        return next;
    }
    // A total that was saved as null starts afresh.
    void loaded() {
        if (std::isnan(total)) total = 0.0;
    }
    static constexpr auto fields() { return std::tuple{gappy_state("cumulative", &Ad::total)}; }
};

}  // namespace torvex
