// Volume-weighted average price of the last `period` bars.
#pragma once

#include "indicators/stats/ring.h"
#include "runtime/operator.h"

namespace torvex {

// While a bar with a number that is not finite is held, the average is not finite either. Volumes that are all 0
// have no average, whatever rounding the sums carry.
struct Vwap {
    using Step = double(Candle);
    static constexpr bool keeps_value = true;
    using Traded = std::array<double, 2>;  // price times volume, and volume

    std::uint64_t period;
    Ring<Traded> window;
    double sum_pv = 0.0, sum_volume = 0.0;

    explicit Vwap(std::size_t period) : period(period), window(period) {}

    MaybeReal push(const Candle& bar) {
        const Traded traded{bar.typical() * bar.volume, bar.volume};
        if (!window.is_full()) {
            sum_pv = traded[0] + sum_pv;
            sum_volume = traded[1] + sum_volume;
            window.push(traded);
            if (!window.is_full()) return {};
        } else {
            const Traded oldest = window.oldest();
            sum_pv = (sum_pv + traded[0]) - oldest[0];
            sum_volume = (sum_volume + traded[1]) - oldest[1];
            window.push(traded);
            const bool lost_the_last_volume = traded[1] == 0.0 && oldest[1] != 0.0 && window.all(has_no_volume);
            if (!std::isfinite(oldest[0] + oldest[1]) || lost_the_last_volume) [[unlikely]]
                add_up();
        }
        return sum_volume == 0.0 ? MaybeReal() : sum_pv / sum_volume;
    }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }

    // A sum saved as null carried a number that may have left the window since.
    void loaded() {
        if (!std::isfinite(sum_pv + sum_volume)) add_up();
    }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Vwap::period), state("window", &Vwap::window),
                          gappy_state("sum_pv", &Vwap::sum_pv), gappy_state("sum_volume", &Vwap::sum_volume)};
    }

private:
    static bool has_no_volume(const Traded& traded) { return traded[1] == 0.0; }
    void add_up() {
        double pv = 0.0, volume = 0.0;
        for (const auto run : window.runs()) {
            for (const Traded& traded : run) {
                pv += traded[0];
                volume += traded[1];
            }
        }
        sum_pv = pv;
        sum_volume = volume;
    }
};

}  // namespace torvex
