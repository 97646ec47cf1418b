// Commodity channel index: how far a value lies from the mean of the last `period`, in units of 0.015 times
// their mean absolute deviation.
#pragma once

#include "indicators/movement.h"
#include "indicators/windows/window_stats.h"
#include "runtime/operator.h"

namespace torvex {

struct Cci {
    using Step = double(double);
    WindowStats stats;

    explicit Cci(std::size_t period) : stats(period) {}

    MaybeReal push(double x) {
        if (!stats.update(x)) return {};
        const double mean = stats.mean(), deviation = stats.mean_abs_dev();
        // Typical prices that are equal may differ by a rounding.
        return deviation <= kPriceRounding * std::fabs(mean) ? 0.0 : (x - mean) / (deviation * 0.015);
    }
    Readiness readiness(Readiness source) const { return source.then(stats.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("stats", &Cci::stats)}; }
};

}  // namespace torvex
