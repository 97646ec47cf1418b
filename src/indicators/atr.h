// Average true range: the mean range of a bar, in Wilder's smoothing.
#pragma once

#include "indicators/smoothing.h"
#include "indicators/true_range.h"
#include "runtime/operator.h"

namespace torvex {

struct Atr {
    using Step = double(Candle);
    static constexpr bool keeps_value = true;
    Stage<TrueRange> ranges{TrueRange()};
    WilderState smoothed;

    explicit Atr(std::uint64_t period) : smoothed(period) {}

    MaybeReal push(const Candle& bar) { return smoothed.update(*ranges.push(bar)); }
    Readiness readiness(Readiness source) const {
        return source.then(smoothed.period() - 1, smoothed.settling_bars());
    }
    static constexpr auto stages() { return std::tuple{state("true_range", &Atr::ranges)}; }
    static constexpr auto fields() { return std::tuple{state("state", &Atr::smoothed)}; }
};

}  // namespace torvex
