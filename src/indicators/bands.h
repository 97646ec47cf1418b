// Bands around a price: an upper, a middle and a lower line.
#pragma once

#include "indicators/windows/window_stats.h"
#include "indicators/windows/window_sum.h"
#include "runtime/operator.h"

namespace torvex {

inline constexpr std::array band_lines{"upper", "middle", "lower"};

inline Lines band(double middle, double width) { return {middle + width, middle, middle - width}; }

// The mean of the last `period` values, and `k` population standard deviations on each side. The mean is that of `sma` to the
// last bit, and so comes from the same sum.
struct Bollinger {
    using Step = Lines(double);
    static constexpr auto lines = band_lines;
    struct Stats {
        WindowSum sum;
        WindowStats spread;

        // Both hold the same values, and are saved as one window.
        Json save() const {
            Json::Object state = *sum.save().object();
            state.merge(Json::Object(*spread.save().object()));
            return state;
        }
        Status load(const Json& saved) {
            const Status status = sum.load(saved);
            return status ? spread.load(saved) : status;
        }
        void clear() { sum.clear(), spread.clear(); }
    };
    Stats stats;
    double k;

    Bollinger(std::size_t period, double k) : stats{WindowSum(period), WindowStats(period)}, k(k) {}

    Maybe<Lines> push(double x) {
        stats.sum.update(x);
        if (!stats.spread.update(x)) return {};
        return band(stats.sum.mean(), std::sqrt(stats.spread.variance()) * k);
    }
    void push_all(const Slice<double>& x, const LineColumns& bands) {
        double middle[kSlice], variance[kSlice];
        stats.spread.update_all(x, [&](std::size_t i, double of_window) {
            stats.sum.update(*x[i]);
            middle[i] = stats.sum.mean();
            variance[i] = of_window;
        });
        for (std::size_t i = 0; i < x.size(); ++i) bands[i] = band(middle[i], std::sqrt(variance[i]) * k);
    }
    bool is_full() const { return stats.spread.is_full(); }
    Readiness readiness(Readiness source) const { return source.then(stats.sum.period() - 1); }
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
