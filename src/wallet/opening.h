// At what price a bar opens, for all who trade, size or value by it.
#pragma once

#include <algorithm>
#include <cmath>

#include "market/candle.h"

namespace torvex {

// How close to a level a price has reached it. Coins that cost next to nothing need a share of the level:
// beside their prices any fixed distance is a fortune.
inline double touch(double level) { return 1e-8 * std::min(1.0, std::fabs(level)); }

// Whether a bar can have traded at a price, as far as its extremes are known.
bool spans(const Candle& bar, double price);

// NaN where there is none. An open that lies outside of its own bar is a slip in the data, and counts as none: at that price
// nobody could have traded.
double opening(const Candle& bar);

}  // namespace torvex
