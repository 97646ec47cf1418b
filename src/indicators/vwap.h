// Volume-weighted average price of the last `period` bars.
#pragma once

#include "indicators/windows/outweighs.h"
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
        if (quiet >= period) [[unlikely]] {
            sum_pv = sum_of_zeros(sum_pv, traded[0]);
            sum_volume = sum_of_zeros(sum_volume, traded[1]);
        }
        count(traded);
        if (window.is_full()) {
            const Traded oldest = window.replace_oldest(traded);
            sum_pv = (sum_pv + traded[0]) - oldest[0];
            sum_volume = (sum_volume + traded[1]) - oldest[1];
            if (outweighs(oldest[0], sum_pv) || outweighs(oldest[1], sum_volume)) [[unlikely]]
                add_up_without(oldest);
        } else {
            sum_pv = traded[0] + sum_pv;
            sum_volume = traded[1] + sum_volume;
            window.push(traded);
            if (!window.is_full()) return {};
        }
        return quiet < period ? average() : MaybeReal();
    }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }

    void clear() { *this = Vwap(period); }
    void loaded() {
        quiet = 0;
        window.each([&](const Traded& traded) { count(traded); });
        // Sums that were saved when they were not finite say nothing of the window.
        if (!std::isfinite(sum_pv + sum_volume)) add_up();
    }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Vwap::period), state("window", &Vwap::window),
                          gappy_state("sum_pv", &Vwap::sum_pv), gappy_state("sum_volume", &Vwap::sum_volume)};
    }

private:
    void count(const Traded& traded) { quiet = traded[1] == 0.0 ? quiet + 1 : 0; }

    MaybeReal average() const { return sum_volume == 0.0 ? MaybeReal() : sum_pv / sum_volume; }

    void add_up_without(const Traded& left) {
        const auto part = [](std::size_t i) { return [i](const Traded& traded) { return traded[i]; }; };
        if (outweighs_all(left[0], window.runs(), part(0)) || outweighs_all(left[1], window.runs(), part(1)))
            add_up();
    }
    void add_up() {
        sum_pv = sum_volume = 0.0;
        window.each([&](const Traded& traded) {
            sum_pv += traded[0];
            sum_volume += traded[1];
        });
    }
};

}  // namespace torvex
