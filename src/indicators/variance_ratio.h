// Whether the last `period` values trend or return: the variance of their changes over `lag` bars, against
// `lag` times the variance of their changes over one. 1 for a random walk, more in a trend, less where moves
// revert.
#pragma once

#include "indicators/parameters.h"
#include "indicators/windows/least_variance.h"
#include "indicators/windows/ring.h"
#include "runtime/operator.h"

namespace torvex {

struct VarianceRatio {
    using Step = double(double);
    static constexpr bool ignores_tiny = true;
    std::uint64_t period, lag;
    Ring<double> window;

    VarianceRatio(std::size_t period, std::uint64_t lag) : period(period), lag(lag), window(period) {
        ensure(is_longer_change(lag), "variance_ratio lag must be at least 2");
        ensure(holds_changes(period, lag),
               "variance_ratio period must be at least lag + 2 (need >1 overlapping block)");
    }

    MaybeReal push(double level) {
        window.push(level);
        return window.is_full() ? MaybeReal(ratio()) : MaybeReal();
    }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }

    // The parameters come first: a window of another period is refused for its period, not for its length.
    static constexpr auto fields() {
        return std::tuple{parameter("period", &VarianceRatio::period), parameter("lag", &VarianceRatio::lag),
                          state("window", &VarianceRatio::window)};
    }

private:
    double ratio() const {
        const double changes = static_cast<double>(period - 1), horizon = static_cast<double>(lag);
        const double mean_change = (window.newest() - window.oldest()) / changes;
        const double variance = spread_of_changes(1, mean_change) / changes;
        // Of a window that holds an infinite level nothing is known: the longer changes may all pass it over.
        if (!std::isfinite(variance)) return std::numeric_limits<double>::quiet_NaN();
        if (is_negligible(variance)) return 1.0;
        // Overlapping changes share their bars; this divisor makes up for it.
        const double divisor = (1.0 - horizon / changes) * ((changes - horizon + 1.0) * horizon);
        return spread_of_changes(lag, mean_change * horizon) / divisor / variance;
    }
    double spread_of_changes(std::size_t bars, double mean_change) const {
        double sum = 0.0;
        for (std::size_t i = 0; i + bars < period; ++i) {
            const double distance = (window[i + bars] - window[i]) - mean_change;
            sum += distance * distance;
        }
        return sum;
    }
};

}  // namespace torvex
