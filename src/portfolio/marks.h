// The last price of each symbol, by which the children of a portfolio are valued.
#pragma once

#include "wallet/symbol_table.h"

namespace torvex {

struct Marks : SymbolTable<double> {
    double operator()(const Symbol& symbol) const {  // 0 where there is none
        const double* price = find(symbol);
        return price ? *price : 0.0;
    }
};

}  // namespace torvex
