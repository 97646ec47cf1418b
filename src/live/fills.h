// What has traded on an account, and how a run or its user is told of it.
#pragma once

#include "live/order_flow.h"

namespace torvex {

// What the run that is on owns, with what it was not told of yet.
Ledger owned_by_run(const OrderFlow& flow);

// Takes in what others have traded on the account. A run is told of it where that was its own.
void add_others_fills(OrderFlow& flow);

// Tells the run of what it owned and the account lacks: all of it, where the account `has_nothing` of the run.
void drop_what_is_gone(OrderFlow& flow, bool has_nothing);

// What exits have left that nobody was told of, because the market had no more for them.
SymbolTable<Wish> unfinished_exits(const OrderFlow& flow);

// What nobody was told of yet.
std::vector<Fill> tell_fills(OrderFlow& flow);

}  // namespace torvex
