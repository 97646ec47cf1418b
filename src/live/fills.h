// What has traded on an account, and how a run or its user is told of it.
#pragma once

#include "live/wishes.h"

namespace torvex {

// What the run that is on owns, with what it was not told of yet.
Ledger owned_by_run(const OrderFlow& flow);

// Reads the account, with what others have traded on it or taken away. A run is told of that where it was its own.
Answer<void> refresh(OrderFlow& flow);
// Makes sure of that for an order.
Answer<void> ensure_read(OrderFlow& flow);

// What exits have left that nobody was told of, because the market had no more for them.
SymbolTable<Wish> unfinished_exits(const OrderFlow& flow);

// What nobody was told of yet.
std::vector<Fill> tell_fills(OrderFlow& flow, const Wishes& wishes);

}  // namespace torvex
