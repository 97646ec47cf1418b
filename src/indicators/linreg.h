// The straight line that lies closest to the last `period` values.
#pragma once

#include "indicators/parameters.h"
#include "indicators/windows/least_variance.h"
#include "indicators/windows/window_covariance.h"
#include "runtime/operator.h"

namespace torvex {

// The lines are the slope a bar, the fit at the oldest and at the newest value, and the share of the variance
// that the fit explains. A bar without a value counts as time that has passed, so push sees it.
struct LinReg {
    using Step = Lines(double);
    static constexpr std::array lines{"slope", "intercept", "value", "r2"};
    static constexpr bool ignores_tiny = true;
    WindowCovariance cov;
    double bar = 0.0;

    explicit LinReg(std::size_t period) : cov(period) {
        ensure(has_slope(period), "linreg period must be at least 2");
    }

    Maybe<Lines> push(MaybeReal y) {
        const double x = bar;
        bar += 1.0;
        if (!y || !cov.update(x, *y)) return {};
        const auto [mean_x, mean_y, var_x, var_y, covariance] = cov.moments();
        const double slope = var_x < kLeastVariance ? 0.0 : covariance / var_x;
        const double oldest_x = cov.window().oldest()[0];
        const bool is_flat = var_x < kLeastVariance || is_negligible(var_y);
        const double explained = is_flat ? 0.0 : (covariance * covariance) / (var_x * var_y);
        return Lines(slope, mean_y + slope * (oldest_x - mean_x), mean_y + slope * (x - mean_x),
                     explained > 1.0 ? 1.0 : explained);
    }
    Readiness readiness(Readiness source) const { return source.then(cov.period() - 1); }
    static constexpr auto fields() {
        return std::tuple{state("cov", &LinReg::cov), state("bar", &LinReg::bar)};
    }
};

}  // namespace torvex
