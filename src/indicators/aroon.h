// Aroon: how recently the last `period` + 1 bars set their highest high and their lowest low, from 100 on the
// bar that sets it to 0 when it is about to leave. The oscillator is the difference.
#pragma once

#include "indicators/windows/window_extreme.h"
#include "runtime/operator.h"

namespace torvex {

struct Aroon {
    using Step = Lines(Candle);
    static constexpr std::array lines{"up", "down", "oscillator"};
    static constexpr bool keeps_value = true;
    std::uint64_t period;
    DatedExtreme<Extreme::max> highest;
    DatedExtreme<Extreme::min> lowest;

    explicit Aroon(std::uint64_t period)
        : period(period), highest(saturating_add(period, 1)), lowest(saturating_add(period, 1)) {}

    Maybe<Lines> push(const Candle& bar) {
        const MaybeReal high = highest.update(bar.high), low = lowest.update(bar.low);
        if (!high || !low) return {};
        const double up = recency(highest.age()), down = recency(lowest.age());
        return Lines(up, down, up - down);
    }
    Readiness readiness(Readiness source) const { return source.then(period); }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Aroon::period), state("highest", &Aroon::highest),
                          state("lowest", &Aroon::lowest)};
    }

private:
    double recency(std::uint64_t age) const {
        return static_cast<double>(period - age) * 100.0 / static_cast<double>(period);
    }
};

}  // namespace torvex
