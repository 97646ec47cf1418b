// Snapshots of several assets, whose prices wander apart.
#pragma once

#include "ratio.h"
#include "snapshot/snapshot.h"

namespace torvex::bench {

inline Symbol asset(std::size_t number) { return Symbol("ASSET" + std::to_string(number)); }

inline std::vector<Snapshot> market(std::size_t bars, std::size_t assets) {
    std::vector<Symbol> symbols;
    for (std::size_t i = 0; i < assets; ++i) symbols.push_back(asset(i));
    std::vector<Snapshot> snapshots(bars);
    for (std::size_t bar = 0; bar < bars; ++bar) {
        for (std::size_t i = 0; i < assets; ++i) {
            const double price = prices()[bar + 100 * i];
            snapshots[bar].push(symbols[i], {}, {Candle{price, price + 1, price - 1, price, 1.0}, {}, {}});
        }
    }
    return snapshots;
}

}  // namespace torvex::bench
