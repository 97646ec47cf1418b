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
    // Each symbol that has one.
    std::span<const SymbolBar> of(const Snapshot& snapshot);

private:
    std::vector<SymbolBar> bars_;
};

}  // namespace torvex
