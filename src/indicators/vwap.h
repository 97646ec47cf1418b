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
    static constexpr bool keeps_value = true, reads_volume = true;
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
            const auto [oldest_pv, oldest_volume] = window.replace_oldest(traded);
            sum_pv = (sum_pv + traded[0]) - oldest_pv;
            sum_volume = (sum_volume + traded[1]) - oldest_volume;
            if (may_outweigh(oldest_pv, sum_pv)) [[unlikely]]
                use(sums_without({oldest_pv, oldest_volume}, {sum_pv, sum_volume}, window.runs()));
        } else {
            sum_pv = traded[0] + sum_pv;
            sum_volume = traded[1] + sum_volume;
            window.push(traded);
            if (!window.is_full()) return {};
        }
        if (quiet >= period) [[unlikely]] {
            sum_pv = sum_volume = 0.0;
            return {};
        }
        return average();
    }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }

    void clear() { *this = Vwap(period); }
    void loaded() {
        quiet = 0;
        window.each([&](const Traded& traded) { count(traded); });
        // Sums that were saved when they were not finite say nothing of the window.
        if (!std::isfinite(sum_pv + sum_volume)) use(sums_of(window.runs()));
    }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Vwap::period), state("window", &Vwap::window),
                          gappy_state("sum_pv", &Vwap::sum_pv), gappy_state("sum_volume", &Vwap::sum_volume)};
    }

private:
    void count(const Traded& traded) { quiet = traded[1] == 0.0 ? quiet + 1 : 0; }

    MaybeReal average() const { return sum_volume == 0.0 ? MaybeReal() : sum_pv / sum_volume; }

    void use(const Traded& sums) { sum_pv = sums[0], sum_volume = sums[1]; }

    using Runs = std::array<std::span<const Traded>, 2>;
    static Traded sums_of(Runs runs) {
        Traded sums{};
        for (const auto run : runs) {
            for (const auto& [pv, volume] : run) sums = {sums[0] + pv, sums[1] + volume};
        }
        return sums;
    }
    // Takes no reference to the window, so that the loop around it can keep the sums in registers.
    static Traded sums_without(Traded left, Traded sums, Runs runs) {
        const auto weighs = [&](std::size_t i) {
            return outweighs(left[i], sums[i], runs, [i](const Traded& traded) { return traded[i]; });
        };
        return weighs(0) || weighs(1) ? sums_of(runs) : sums;
    }
};

}  // namespace torvex
