// Searches for the tests: a crossing of two averages, over prices that wander at random.
#pragma once

#include <random>

#include "spec/document_text.h"
#include "sweep/trials.h"

namespace torvex {

// Handed to searches and runs as their signal to stop. Being const it stays false, so they go on
// to their end.
inline const std::atomic<bool> nobody_stops = false;

// Daily bars from the given day on.
inline std::vector<Snapshot> walk(std::size_t count, unsigned seed, const char* symbol = "BTC",
                                  int first_day = 0) {
    // The standard fixes what this generator yields for a seed. A plain remainder keeps it so,
    // where a distribution could differ between libraries.
    std::mt19937 random(seed);
    std::vector<Snapshot> bars(count);
    double price = 100.0;
    for (std::size_t i = 0; i < count; ++i) {
        // The factor lies between 0.97 and about 1.03 and averages 1.00007, so prices wander with
        // hardly any drift.
        price *= 0.97 + 0.0602 * static_cast<double>(random() % 1000) / 1000.0;
        const Timestamp time{(first_day + static_cast<std::int64_t>(i)) * 86'400'000};
        bars[i].push(Symbol(symbol), {}, {Candle{price, price * 1.01, price * 0.99, price, 1.0}, {}, time});
    }
    return bars;
}

// Only buys. FAST and SLOW have no default, so the axes must give both.
inline const char* const crossing =
    "{root: !param {key: SYMBOL, default: BTC}, long: {enter: !gt {lhs: !sma {period: !param FAST}, rhs: !sma "
    "{period: !param SLOW}}, exit: !lt {lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}}}";

inline Trials trials_over(std::vector<PanelMember> members, Params axes, const char* text = crossing) {
    return {document(text), DocumentKind::single, Grid({*Subgrid::of(axes)}), std::move(members)};
}
// One member without a name, for tests that need no panel.
inline Trials trials_over(const std::vector<Snapshot>& bars, Params axes, const char* text = crossing) {
    return trials_over({{"", Market(bars)}}, std::move(axes), text);
}

}  // namespace torvex
