#include "snapshot/symbol_bars.h"

namespace torvex {

std::span<const SymbolBar> SymbolBars::of(const Snapshot& snapshot) {
    std::size_t count = 0;
    for (const auto& [symbol, stream, atom] : snapshot.entries()) {
        if (!symbol || !atom.candle || snapshot.bar_of(*symbol) != &*atom.candle) continue;
        if (count == bars_.size()) {
            bars_.push_back({*symbol, *atom.candle});
        } else {
            // The same text, mostly: then there is no reference to count.
            if (!bars_[count].symbol.is_same_object(*symbol)) bars_[count].symbol = *symbol;
            bars_[count].bar = *atom.candle;
        }
        ++count;
    }
    return std::span(bars_).first(count);
}

}  // namespace torvex
