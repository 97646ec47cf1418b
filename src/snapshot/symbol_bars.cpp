#include "snapshot/symbol_bars.h"

namespace torvex {

std::span<const SymbolBar> SymbolBars::of(const Snapshot& snapshot) {
    bars_.clear();
    for (const auto& [symbol, stream, atom] : snapshot.entries()) {
        if (!symbol || !atom.candle) continue;
        const bool is_first = bars_.empty() || snapshot.bar_of(*symbol) == &*atom.candle;
        if (is_first) bars_.push_back({*symbol, *atom.candle});
    }
    return bars_;
}

}  // namespace torvex
