// Volume-weighted average price of the last `period` bars.
#pragma once

#include "indicators/windows/largest_sum.h"
#include "indicators/windows/ring.h"
#include "runtime/operator.h"

namespace torvex {

// The average is not finite while the window holds a bar with a number that is not. Where all volumes are 0
// there is no average.
struct Vwap {
    using Step = double(Candle);
    static constexpr bool keeps_value = true, reads_volume = true;
    using Traded = std::array<double, 2>;  // price times volume, and volume

    std::uint64_t period;
    Ring<Traded> window;
    double sum_pv = 0.0, sum_volume = 0.0;
    LargestSum largest_pv, largest_volume;

    explicit Vwap(std::size_t period) : period(period), window(period) {}

    MaybeReal push(const Candle& bar) {
        const Traded traded{bar.typical() * bar.volume, bar.volume};
        if (window.is_full()) {
            const auto [oldest_pv, oldest_volume] = window.replace_oldest(traded);
            sum_pv = (sum_pv + traded[0]) - oldest_pv;
            sum_volume = (sum_volume + traded[1]) - oldest_volume;
            if (int(largest_pv.dwarfs(sum_pv)) | int(largest_volume.dwarfs(sum_volume))) [[unlikely]] {
                if (helps_to_add_up(oldest_pv, sum_pv) && helps_to_add_up(oldest_volume, sum_volume)) add_up();
            }
            return average();
        }
        sum_pv = traded[0] + sum_pv;
        sum_volume = traded[1] + sum_volume;
        follow_sums();
        window.push(traded);
        return window.is_full() ? average() : MaybeReal();
    }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }

    void clear() { *this = Vwap(period); }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Vwap::period), state("window", &Vwap::window),
                          gappy_state("sum_pv", &Vwap::sum_pv), gappy_state("sum_volume", &Vwap::sum_volume)};
    }

    friend void save_fields(const Vwap& vwap, Json::Object& state) {
        save_fields<Vwap>(vwap, state);
        vwap.largest_pv.save(state, "largest_pv", vwap.sum_pv);
        vwap.largest_volume.save(state, "largest_volume", vwap.sum_volume);
    }
    friend Status load_fields(const Json& saved, Vwap& vwap) {
        if (Status status = load_fields<Vwap>(saved, vwap); !status) return status;
        const auto [sum_pv, sum_volume] = sums_of(vwap.window.runs());
        if (!is_sum(vwap.sum_pv, sum_pv)) vwap.sum_pv = sum_pv;
        if (!is_sum(vwap.sum_volume, sum_volume)) vwap.sum_volume = sum_volume;
        vwap.largest_pv.load(saved, "largest_pv", vwap.sum_pv);
        vwap.largest_volume.load(saved, "largest_volume", vwap.sum_volume);
        return {};
    }

private:
    MaybeReal average() const { return sum_volume == 0.0 ? MaybeReal() : sum_pv / sum_volume; }

    void follow_sums() {
        largest_pv.follow(sum_pv);
        largest_volume.follow(sum_volume);
    }
    void add_up() {
        std::tie(sum_pv, sum_volume) = sums_of(window.runs());
        largest_pv.restart(sum_pv);
        largest_volume.restart(sum_volume);
    }
    // Takes no reference to the window, so that the loop around it can keep the sums in registers.
    static std::pair<double, double> sums_of(std::array<std::span<const Traded>, 2> runs) {
        double sum_pv = 0.0, sum_volume = 0.0;
        for (const auto run : runs) {
            for (const auto& [pv, volume] : run) {
                sum_pv = sum_pv + pv;
                sum_volume = sum_volume + volume;
            }
        }
        return {sum_pv, sum_volume};
    }
};

}  // namespace torvex
