// What an order asks for, on every kind of account.
#pragma once

#include "wallet/rules.h"

namespace torvex {

// The signed position that an order on a side is to end with, at a price. But a share of the free cash comes on top of what
// that side holds already: it is for buying more, and must not sell.
double target_of(Side side, const Size& size, double price, const Means& means);

}  // namespace torvex
