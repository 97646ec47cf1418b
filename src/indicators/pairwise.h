// How two sources move together over the last `period` bars on which both have a value.
#pragma once

#include "indicators/windows/least_variance.h"
#include "indicators/windows/window_covariance.h"
#include "runtime/operator.h"

namespace torvex {

template <double read(const WindowCovariance::Moments& moments), bool divides_by_variance>
struct PairStatistic {
    using Step = double(double, double);
    static constexpr bool ignores_tiny = divides_by_variance;
    WindowCovariance cov;

    explicit PairStatistic(std::size_t period) : cov(period) {}

    MaybeReal push(double x, double y) {
        return cov.update(x, y) ? MaybeReal(read(cov.moments())) : MaybeReal();
    }
    Readiness readiness(Readiness slowest) const { return slowest.then(cov.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("cov", &PairStatistic::cov)}; }
};

inline double covariance_of(const WindowCovariance::Moments& moments) { return moments.cov; }

inline double correlation_of(const WindowCovariance::Moments& moments) {
    if (is_negligible(moments.var_x) || is_negligible(moments.var_y)) return 0.0;
    return std::clamp(moments.cov / std::sqrt(moments.var_x * moments.var_y), -1.0, 1.0);
}

// How far the left source goes for one step of the right.
inline double beta_of(const WindowCovariance::Moments& moments) {
    return is_negligible(moments.var_y) ? 0.0 : moments.cov / moments.var_y;
}

using Covariance = PairStatistic<covariance_of, false>;
using Correlation = PairStatistic<correlation_of, true>;
using Beta = PairStatistic<beta_of, true>;

}  // namespace torvex
