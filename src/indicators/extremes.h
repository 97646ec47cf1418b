// The highest and the lowest of the last `period` values, and how many values ago they came. Bars without a
// value do not count. Of equal extremes the newest wins.
#pragma once

#include "indicators/windows/window_extreme.h"
#include "runtime/operator.h"

namespace torvex {

template <Extreme extreme>
struct RollingExtreme {
    using Step = double(double);
    WindowExtreme<extreme> window;

    explicit RollingExtreme(std::size_t period) : window(period) {}

    MaybeReal push(double x) { return window.update(x); }
    void push_all(const Slice<double>& x, MaybeReal* extremes) {
        window.update_all(
            x.size(), [&](std::size_t i) { return *x[i]; }, extremes);
    }
    bool is_full() const { return window.is_full(); }
    Readiness readiness(Readiness source) const { return source.then(window.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("inner", &RollingExtreme::window)}; }
};
using RollingMax = RollingExtreme<Extreme::max>;
using RollingMin = RollingExtreme<Extreme::min>;

template <Extreme extreme>
struct BarsSinceExtreme {
    using Step = double(double);
    DatedExtreme<extreme> window;

    explicit BarsSinceExtreme(std::size_t period) : window(period) {}

    MaybeReal push(double x) {
        return window.update(x) ? MaybeReal(static_cast<double>(window.age())) : MaybeReal();
    }
    Readiness readiness(Readiness source) const { return source.then(window.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("extreme", &BarsSinceExtreme::window)}; }
};
using BarsSinceHigh = BarsSinceExtreme<Extreme::max>;
using BarsSinceLow = BarsSinceExtreme<Extreme::min>;

}  // namespace torvex
