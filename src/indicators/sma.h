// Simple moving average: the mean of the last `period` values.
#pragma once

#include "indicators/windows/window_sum.h"
#include "runtime/operator.h"

namespace torvex {

struct Sma {
    using Step = double(double);
    WindowSum stats;

    explicit Sma(std::size_t period) : stats(period) {}

    MaybeReal push(double x) { return stats.update(x) ? MaybeReal(stats.mean()) : MaybeReal(); }
    Readiness readiness(Readiness source) const { return source.then(stats.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("stats", &Sma::stats)}; }
};

}  // namespace torvex
