// Average true range: the mean range of a bar, in Wilder's smoothing.
#pragma once

#include "indicators/smoothing.h"
#include "indicators/true_range.h"
#include "runtime/over.h"

namespace torvex {

struct Atr {
    using Step = double(double);
    static constexpr std::array sources{"true_range"};
    static constexpr bool keeps_value = true;
    WilderState smoothed;

    explicit Atr(std::uint64_t period) : smoothed(period) {}

    MaybeReal push(double true_range) { return smoothed.update(true_range); }
    Readiness readiness(Readiness source) const {
        return source.then(smoothed.period() - 1, smoothed.settling_bars());
    }
    static constexpr auto fields() { return std::tuple{state("state", &Atr::smoothed)}; }
};

template <class In>
Chain<In, double> atr(Chain<In, Candle> bars, std::uint64_t period) {
    return over(Atr(period), over(TrueRange{}, std::move(bars)));
}

}  // namespace torvex
