// The orders that rest at a venue for stops and take-profits. They are made to fit the position and what was asked for,
// whenever either is known to have changed.
#pragma once

#include "live/order_flow.h"

namespace torvex {

// Has just those orders rest that the position and the wishes ask for. Most of the time they do. What goes wrong is
// logged, and the next bar tries again.
bool keep_guarded(OrderFlow& flow, const Symbol& symbol);
void keep_all_guarded(OrderFlow& flow);

// Whether a unit can rest in one order alone: coins are held by it, and beside what is somebody else's a second order
// would trade that. Otherwise both only reduce the position.
bool rests_once(const OrderFlow& flow, const Symbol& symbol);

// Takes own orders of a symbol back, and tells whether nothing of them can trade any more.
bool withdraw_all(OrderFlow& flow, const Symbol& symbol, const std::function<bool(const LiveOrder&)>& is_to_go);

// Whether two amounts are one, but for roundings.
bool is_near(double left, double right);

}  // namespace torvex
