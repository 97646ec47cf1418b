#include "metrics/sharpe.h"

#include <numbers>

#include "metrics/normal.h"
#include "metrics/ratios.h"

namespace torvex {

MaybeReal probabilistic_sharpe(const SharpeEstimate& estimate, double bars_per_year, double benchmark) {
    const auto& [sharpe, skewness, kurtosis, returns] = estimate;
    if (!sharpe || !skewness || !kurtosis || returns < 2 || bars_per_year <= 0.0) return {};
    const double year = std::sqrt(bars_per_year);
    const double observed = *sharpe / year;
    // The variance of the estimate for one return; skewed or heavy tails make it wider.
    const double variance = 1.0 - *skewness * observed + (*kurtosis + 2.0) * 0.25 * observed * observed;
    const MaybeReal z =
        ratio(std::sqrt(static_cast<double>(returns - 1)) * (observed - benchmark / year), std::sqrt(variance));
    return z && std::isfinite(*z) ? MaybeReal(normal_cdf(*z)) : MaybeReal();
}

MaybeReal expected_max_sharpe(std::uint64_t trials, double variance) {
    if (trials < 2 || !(variance > 0.0) || std::isinf(variance)) return {};
    // The upper quantiles are taken from the lower tail: 1 - 1/n is 1 for many trials.
    const auto n = static_cast<double>(trials);
    const double once = -normal_quantile(1.0 / n), rarer = -normal_quantile(1.0 / (n * std::numbers::e));
    return std::sqrt(variance) * ((1.0 - std::numbers::egamma) * once + std::numbers::egamma * rarer);
}

MaybeReal deflated_sharpe(const SharpeEstimate& estimate, double bars_per_year, std::uint64_t trials,
                          double variance) {
    const MaybeReal luck = expected_max_sharpe(trials, variance);
    return luck ? probabilistic_sharpe(estimate, bars_per_year, *luck) : MaybeReal();
}

}  // namespace torvex
