#include "wallet/opening.h"

namespace torvex {

bool spans(const Candle& bar, double price) {
    const double near = touch(price);
    return !(price < bar.low - near || price > bar.high + near);
}

double opening(const Candle& bar) { return spans(bar, bar.open) ? bar.open : std::nan(""); }

}  // namespace torvex
