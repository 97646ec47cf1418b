// Positions that have several owners: what the children of a portfolio hold of a run's, and what runs have left with the user.
#pragma once

#include "live/order_flow.h"

namespace torvex {

// Whether some of a position has orders of its own.
bool has_holdings(const OrderFlow& flow, const Symbol& symbol);

// Forgets those who were leaving and have: the others hold all that there is.
void drop_who_has_left(OrderFlow& flow);

// Who waits for an order comes last among them, and has what it came to: more or less than was asked for.
void size_last_holding(OrderFlow& flow, const Symbol& symbol);

// An order was refused, or could not be sent. A stop for what was to be had by it would sell what is somebody else's.
void drop_what_was_not_bought(OrderFlow& flow, const Symbol& symbol);

// By hand a stop is for all that there is. Units are taken from what is the user's first.
void share_with_left(OrderFlow& flow, const Symbol& symbol, OrderKind kind, const Guard& guard);

}  // namespace torvex
