// Statistics of the last `period` values of one series, or of two side by side.
#include "indicators/parameters.h"
#include "python/src/constructors/families.h"
#include "python/src/constructors/over_period.h"

namespace torvex::python {
namespace {

AnySource percentile(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    const auto pct = arguments.take<double>();
    check_periods({period});
    if (!is_fraction(pct)) {
        raise(PyExc_ValueError, fill("percentile pct must lie in [0.0, 1.0], got {}", pct));
    }
    return over(make::percentile(period, pct), std::move(source));
}

AnySource variance_ratio(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>(), lag = arguments.take<std::uint64_t>();
    if (!is_longer_change(lag)) raise(PyExc_ValueError, "lag must be at least 2");
    if (!holds_changes(period, lag)) {
        raise(PyExc_ValueError, "period must be at least lag + 2 (need >1 overlapping block)");
    }
    return over(make::variance_ratio(period, lag), std::move(source));
}

AnyMulti linreg(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    if (!has_slope(period)) raise(PyExc_ValueError, "period must be at least 2 (a single point has no slope)");
    return multi(make::linreg(period), lifted(std::move(source)));
}

template <make::OfPairAndPeriod maker>
AnySource over_pair(Arguments& arguments) {
    auto lhs = arguments.take<AnySource>(), rhs = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    check_periods({period});
    return over(maker(period), std::move(lhs), std::move(rhs));
}

// What the documentation of those ends with that divide by a deviation.
const std::string needs_deviation =
    "\n\nA deviation below 1e-6 counts as none, whatever the size of the values. So scale up\n"
    "the prices of a coin that costs a fraction of a cent: `close() * 1e6`.";

}  // namespace

Functions statistic_functions() {
    return {
        function<"stddev", "source, period", over_period<make::stddev>>(
            "Rolling standard deviation of `source` over `period`: of the values themselves,\n"
            "divided by `period` and not by `period - 1`."),
        function<"skewness", "source, period", over_period<make::skewness>>(
            "Rolling population skewness (standardized 3rd moment) of `source` over\n"
            "`period`. Reads 0 where the values do not deviate." +
            needs_deviation),
        function<"kurtosis", "source, period", over_period<make::kurtosis>>(
            "Rolling population kurtosis (raw standardized 4th moment; ~3 for normal,\n"
            "not excess) of `source` over `period`. Reads 0 where the values do not deviate." +
            needs_deviation),
        function<"zscore", "source, period", over_period<make::zscore>>(
            "Rolling z-score of `source` over `period`: `(x - mean) / stddev`. Reads 0 where\n"
            "the values do not deviate." +
            needs_deviation),
        function<"correlation", "lhs, rhs, period", over_pair<make::correlation>>(
            "Rolling Pearson correlation of two series over `period`, in [-1, 1]. Reads 0\n"
            "where one of them does not deviate." +
            needs_deviation),
        function<"covariance", "lhs, rhs, period", over_pair<make::covariance>>(
            "Rolling population covariance of two series over `period`."),
        function<"beta", "lhs, rhs, period", over_pair<make::beta>>(
            "Rolling slope of `lhs` on `rhs` over `period`: the asset first, then its\n"
            "benchmark. Give it returns or prices; it does not difference them. Reads 0\n"
            "where `rhs` does not deviate." +
            needs_deviation),
        function<"percentile", "source, period, pct=0.5", percentile>(
            "The `pct`-quantile of `source` over the last `period` bars.\n\n"
            "`pct=0.5` is the rolling median, `0.8` the 80th percentile. Interpolates\n"
            "linearly between the samples on both sides (R type-7, numpy's default), as\n"
            "`torvex.metrics.value_at_risk` does. None until the window is full.\n\n"
            "As a threshold that adapts:\n\n"
            "    rsi = torvex.rsi(torvex.close(), 14)\n"
            "    rsi.gt(torvex.percentile(rsi, 252, 0.8))\n\n"
            "For the extremes `rolling_max` and `rolling_min` are quicker."),
        function<"percentile_rank", "source, period", over_period<make::percentile_rank>>(
            "Where the current reading sits in its own trailing `period`-bar\n"
            "distribution: `count(v <= x) / period`, in `(0, 1]`. A fresh high reads\n"
            "`1.0`, a fresh low `1/period`."),
        function<"variance_ratio", "source, period, lag=2", variance_ratio>(
            "The Lo-MacKinlay variance ratio over `source`'s first differences.\n\n"
            "Reads 1.0 for a random walk, more in a trending regime and less in a\n"
            "mean-reverting one. `period` is the window and `lag` the horizon that is\n"
            "compared with a single bar: at least 2, and `period` at least `lag + 2`. It\n"
            "goes over the whole window on every bar. Reads 1.0 where the differences do not\n"
            "deviate, and on short windows a little more than that also for a random walk." +
            needs_deviation),
        function<"linreg", "source, period", linreg>(
            "Rolling least-squares fit of `source` against the bar index: {slope,\n"
            "intercept, value, r2}.\n\n"
            "`slope` is in source units per bar, `value` the fit at the newest bar of the\n"
            "window and `intercept` the fit at the oldest; `r2` is in [0, 1], and 0 where the\n"
            "values do not deviate. `period` must be at least 2: one point has no slope." +
            needs_deviation + leads_to_lines),
    };
}

}  // namespace torvex::python
