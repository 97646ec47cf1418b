// Statistics of the last `period` values of a source: deviation, z-score, skewness and kurtosis.
#pragma once

#include "indicators/windows/least_variance.h"
#include "indicators/windows/window_stats.h"
#include "runtime/operator.h"

namespace torvex {

template <double read(const WindowStats& window, double newest), bool divides_by_variance>
struct WindowStatistic {
    using Step = double(double);
    static constexpr bool ignores_tiny = divides_by_variance;
    WindowStats stats;

    explicit WindowStatistic(std::size_t period) : stats(period) {}

    MaybeReal push(double x) { return stats.update(x) ? MaybeReal(read(stats, x)) : MaybeReal(); }
    Readiness readiness(Readiness source) const { return source.then(stats.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("stats", &WindowStatistic::stats)}; }
};

// Of the values themselves: the sum of squares is divided by `period`, not by `period` - 1.
inline double std_dev_of(const WindowStats& window, double) { return std::sqrt(window.variance()); }

// How many deviations the newest value stands above the mean.
inline double z_score_of(const WindowStats& window, double newest) {
    const double variance = window.variance();
    return is_negligible(variance) ? 0.0 : (newest - window.mean()) / std::sqrt(variance);
}

inline double skewness_of(const WindowStats& window, double) {
    const auto [m2, m3, m4] = window.central_moments();
    return is_negligible(m2) ? 0.0 : m3 / std::pow(m2, 1.5);
}

// 3 for a normal distribution.
inline double kurtosis_of(const WindowStats& window, double) {
    const auto [m2, m3, m4] = window.central_moments();
    return is_negligible(m2) ? 0.0 : m4 / (m2 * m2);
}

using StdDev = WindowStatistic<std_dev_of, false>;
using ZScore = WindowStatistic<z_score_of, true>;
using Skewness = WindowStatistic<skewness_of, true>;
using Kurtosis = WindowStatistic<kurtosis_of, true>;

}  // namespace torvex
