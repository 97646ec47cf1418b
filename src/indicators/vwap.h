// Volume-weighted average price of the last `period` bars.
#pragma once

#include "indicators/windows/ring.h"
#include "runtime/operator.h"

namespace torvex {

// The average is not finite while the window holds a bar with a number that is not. Where all volumes are 0
// there is no average, whatever rounding errors the sums have gathered.
struct Vwap {
    using Step = double(Candle);
    static constexpr bool keeps_value = true;
    using Traded = std::array<double, 2>;  // price times volume, and volume

    std::uint64_t period;
    Ring<Traded> window;
    double sum_pv = 0.0, sum_volume = 0.0;
    std::size_t quiet = 0;  // the bars since the last one with volume

    explicit Vwap(std::size_t period) : period(period), window(period) {}

    MaybeReal push(const Candle& bar) {
        const Traded traded{bar.typical() * bar.volume, bar.volume};
        count(traded);
        if (window.is_full()) {
            const Traded oldest = window.replace_oldest(traded);
            sum_pv = (sum_pv + traded[0]) - oldest[0];
            sum_volume = (sum_volume + traded[1]) - oldest[1];
        } else {
            sum_pv = traded[0] + sum_pv;
            sum_volume = traded[1] + sum_volume;
            window.push(traded);
            if (!window.is_full()) return {};
        }
        const double average = sum_pv / sum_volume;
        return std::isfinite(average) && quiet < period ? MaybeReal(average) : average_anew();
    }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }

    void clear() { *this = Vwap(period); }
    void loaded() {
        quiet = 0;
        window.each([&](const Traded& traded) { count(traded); });
    }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Vwap::period), state("window", &Vwap::window),
                          gappy_state("sum_pv", &Vwap::sum_pv), gappy_state("sum_volume", &Vwap::sum_volume)};
    }

private:
    void count(const Traded& traded) { quiet = traded[1] == 0.0 ? quiet + 1 : 0; }

    // Running sums that a number has made infinite or NaN stay so when it has left the window, also in a saved
    // state. They are added up again from what the window holds.
    MaybeReal average_anew() {
        if (quiet >= period) return {};
        if (!std::isfinite(sum_pv + sum_volume)) {
            double pv = 0.0, volume = 0.0;
            window.each([&](const Traded& traded) {
                pv += traded[0];
                volume += traded[1];
            });
            sum_pv = pv;
            sum_volume = volume;
        }
        return sum_volume == 0.0 ? MaybeReal() : sum_pv / sum_volume;
    }
};

}  // namespace torvex
