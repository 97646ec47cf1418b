// Volume-weighted average price of the last `period` bars.
#pragma once

#include "indicators/windows/blocks.h"
#include "runtime/operator.h"

namespace torvex {

// The average is not finite while the window holds a bar with a number that is not. Where all volumes are 0
// there is no average.
struct Vwap {
    using Step = double(Candle);
    static constexpr bool keeps_value = true, reads_volume = true;

    using Traded = std::array<double, 2>;  // price times volume, and volume
    struct Sums {
        double pv = 0.0, volume = 0.0;

        static Sums of(const Traded& traded, const Traded&) { return {traded[0], traded[1]}; }
        Sums operator+(const Sums& newer) const { return {pv + newer.pv, volume + newer.volume}; }
        MaybeReal price() const { return volume != 0.0 ? MaybeReal(pv / volume) : MaybeReal(); }
    };

    std::uint64_t period;
    Blocks<Traded, Sums> window;
    double sum_pv = 0.0, sum_volume = 0.0;

    explicit Vwap(std::size_t period) : period(period), window(period) {}

    MaybeReal push(const Candle& bar) {
        const bool is_full = window.update(traded(bar));
        keep(window.whole());
        return is_full ? window.whole().price() : MaybeReal();
    }
    void push_all(const Slice<Candle>& bars, MaybeReal* prices) {
        window.update_all(
            bars.size(), [&](std::size_t i) { return traded(*bars[i]); },
            [prices](std::size_t i, const Sums& sums, const Traded&) { prices[i] = sums.price(); });
        keep(window.whole());
    }
    bool is_full() const { return window.is_full(); }
    Readiness readiness(Readiness source) const { return source.then(period - 1); }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Vwap::period), state("window", &Vwap::window),
                          gappy_state("sum_pv", &Vwap::sum_pv), gappy_state("sum_volume", &Vwap::sum_volume)};
    }

    friend void save_fields(const Vwap& vwap, Json::Object& state) {
        save_fields<Vwap>(vwap, state);
        if (const std::size_t head = vwap.window.window().first_slot()) state.emplace("head", head);
    }
    friend Status load_fields(const Json& saved, Vwap& vwap) {
        if (Status status = load_fields<Vwap>(saved, vwap); !status) return status;
        if (std::uint64_t head = 0; torvex::load(saved["head"], head))
            vwap.window.assign(vwap.window.window().values(), head);
        return {};
    }

private:
    static Traded traded(const Candle& bar) { return {bar.typical() * bar.volume, bar.volume}; }
    void keep(const Sums& sums) {
        sum_pv = sums.pv;
        sum_volume = sums.volume;
    }
};

}  // namespace torvex
