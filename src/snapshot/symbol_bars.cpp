#include "snapshot/symbol_bars.h"

namespace torvex {

std::span<const SymbolBar> SymbolBars::of(const Snapshot& snapshot) {
    bars_.clear();
    snapshot.each_symbol([&](const Symbol& symbol, const Atom& atom) {
        if (atom.has_price()) bars_.push_back({symbol, *atom.candle});
    });
    return bars_;
}

}  // namespace torvex
