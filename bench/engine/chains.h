// Runs of whole chains, as the comparisons time them.
#pragma once

#include "ratio.h"
#include "runtime/leaves/identity.h"
#include "runtime/over.h"

namespace torvex::bench {

inline Chain<double, double> price() { return Identity<double>(); }

// Compares a chain over the prices with a loop that writes one output for each price.
template <class Out>
void compare_chain(std::string_view name, double limit, Chain<double, Out> chain,
                   const std::function<void(double*)>& by_hand) {
    std::vector<double> outputs(kBars);
    compare(
        name, limit, kBars,
        [&] {
            chain->reset();
            update_slice_flat(*chain, std::span<const double>(prices()), outputs.data());
            keep(outputs);
        },
        [&] {
            by_hand(outputs.data());
            keep(outputs);
        });
}

template <class Core>
void compare_core(std::string_view name, double limit, Core core, const std::function<void(double*)>& by_hand) {
    compare_chain(name, limit, over(std::move(core), price()), by_hand);
}

// A bar around each step from one price to the next.
inline const std::vector<Candle>& bars() {
    static const std::vector<Candle> bars = [] {
        std::vector<Candle> bars;
        double open = prices()[0];
        for (const double close : prices()) {
            const double room = 0.05 * (1 + bars.size() % 3);
            bars.push_back({open, std::max(open, close) + room, std::min(open, close) - room, close,
                            100.0 + static_cast<double>(bars.size() % 50)});
            open = close;
        }
        return bars;
    }();
    return bars;
}

inline Chain<Candle, Candle> each_bar() { return Identity<Candle>(); }

inline constexpr std::size_t kLines = 3;

inline void run(Chain<Candle, double>& chain, double* outputs) {
    update_slice_flat(*chain, std::span<const Candle>(bars()), outputs);
}
inline void run(Chain<Candle, Lines>& chain, double* outputs) {
    std::span<const Candle> rest = bars();
    SliceRoom<Lines> room;
    while (!rest.empty()) {
        const std::size_t count = std::min(rest.size(), kSlice);
        const Slice<Lines> slice = chain->update_slice(rest.first(count), room);
        for (std::size_t i = 0; i < count; ++i) {
            for (std::size_t line = 0; line < kLines; ++line) *outputs++ = slice.line(line)[i].value_or(0.0);
        }
        rest = rest.subspan(count);
    }
}

// Compares a chain over the bars with a loop that writes one output for each bar, or each of its lines.
template <class Out>
void compare_bars(std::string_view name, double limit, Chain<Candle, Out> chain, void (*by_hand)(double*)) {
    std::vector<double> outputs(kBars * kLines);
    compare(
        name, limit, kBars,
        [&] {
            chain->reset();
            run(chain, outputs.data());
            keep(outputs);
        },
        [&] {
            by_hand(outputs.data());
            keep(outputs);
        });
}

}  // namespace torvex::bench
