// What is held while bars pass by that do nothing but move prices.
#pragma once

#include "market/candle.h"
#include "snapshot/symbol.h"
#include "wallet/marked_sum.h"

namespace torvex {

struct Passing {
    const Symbol* symbol;
    double units;           // signed
    const Candle* candles;  // of the symbol, from the first of those bars on
};

// With some cash, after one of them.
inline double worth_after(std::size_t bar, double cash, const std::vector<Passing>& held) {
    const auto value = [bar](const Passing& one) { return one.units * one.candles[bar].close; };
    return held.size() == 1 ? marked_sum(cash, value(held.front()))
                            : marked_sum(cash, held | std::views::transform(value));
}

}  // namespace torvex
