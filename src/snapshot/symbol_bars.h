// A snapshot as accounts and books are fed it: one bar for each symbol.
#pragma once

#include "snapshot/snapshot.h"

namespace torvex {

struct SymbolBar {
    Symbol symbol;
    Candle bar;
};

// The list is kept from one snapshot to the next, which mostly has the same symbols.
class SymbolBars {
public:
    // Each symbol that has one. On the way action(symbol, atom) is called for each.
    std::span<const SymbolBar> of(const Snapshot& snapshot, auto action) {
        bars_.clear();
        snapshot.each_symbol([&](const Symbol& symbol, const Atom& atom) {
            action(symbol, atom);
            if (atom.has_price()) bars_.push_back({symbol, *atom.candle});
        });
        return bars_;
    }
    std::span<const SymbolBar> of(const Snapshot& snapshot) {
        return of(snapshot, [](const Symbol&, const Atom&) {});
    }

private:
    std::vector<SymbolBar> bars_;
};

}  // namespace torvex
