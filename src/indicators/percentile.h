// Fill statistics of the last `period` values.
#pragma once

#include "indicators/parameters.h"
#include "indicators/windows/window_quantile.h"
#include "runtime/operator.h"

namespace torvex {

// The value below which the fraction `pct` of the window lies: 0.5 is the median.
struct Percentile {
    using Step = double(double);
    double pct;
    WindowQuantile window;

    Percentile(std::size_t period, double pct) : pct(expect_fraction(pct)), window(period) {}

    MaybeReal push(double x) { return window.update(x) ? MaybeReal(window.quantile(pct)) : MaybeReal(); }
    Readiness readiness(Readiness source) const { return source.then(window.period() - 1); }
    static constexpr auto fields() {
        return std::tuple{state("window", &Percentile::window), parameter("pct", &Percentile::pct)};
    }

private:
    static double expect_fraction(double pct) {
        if (is_fraction(pct)) return pct;
        throw InvariantFailure(fill("percentile pct must lie in [0.0, 1.0], got {}", pct));
    }
};

// The fraction of the window that is not above the newest value: 1 at a new high.
struct PercentileRank {
    using Step = double(double);
    static constexpr Range spans{0, 1};
    WindowQuantile window;

    explicit PercentileRank(std::size_t period) : window(period) {}

    MaybeReal push(double x) { return window.update(x) ? MaybeReal(window.rank(x)) : MaybeReal(); }
    Readiness readiness(Readiness source) const { return source.then(window.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("window", &PercentileRank::window)}; }
};

}  // namespace torvex
