// Bands around a price: an upper, a middle and a lower line.
#pragma once

#include "indicators/windows/window_stats.h"
#include "runtime/operator.h"

namespace torvex {

inline constexpr std::array band_lines{"upper", "middle", "lower"};

inline Lines band(double middle, double width) { return {middle + width, middle, middle - width}; }

// The mean of the last `period` values, and `k` population standard deviations on each side.
struct Bollinger {
    using Step = Lines(double);
    static constexpr auto lines = band_lines;
    WindowStats stats;
    double k;

    Bollinger(std::size_t period, double k) : stats(period), k(k) {}

    Maybe<Lines> push(double x) {
        if (!stats.update(x)) return {};
        return band(stats.mean(), std::sqrt(stats.variance()) * k);
    }
    Readiness readiness(Readiness source) const { return source.then(stats.period() - 1); }
    static constexpr auto fields() {
        return std::tuple{state("stats", &Bollinger::stats), parameter("k", &Bollinger::k)};
    }
};

// An exponential average, and `multiplier` average true ranges on each side.
struct Keltner {
    using Step = Lines(double, double);
    static constexpr std::array sources{"ema", "atr"};
    static constexpr auto lines = band_lines;
    double multiplier;

    Maybe<Lines> push(double ema, double atr) const { return band(ema, atr * multiplier); }
    static constexpr auto fields() { return std::tuple{parameter("multiplier", &Keltner::multiplier)}; }
};

// The highest high and the lowest low of `period` values, and the middle between them.
struct Donchian {
    using Step = Lines(double, double);
    static constexpr std::array sources{"high", "low"};
    static constexpr auto lines = band_lines;

    Maybe<Lines> push(double high, double low) const { return Lines(high, (low + high) * 0.5, low); }
};

}  // namespace torvex
