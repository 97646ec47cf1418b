// What is known of an order before it goes out: whether its venue takes so little, and whether it can go beside what the
// account holds.
#pragma once

#include "live/order_flow.h"

namespace torvex {

// Spot venues lend no coins.
LiveError cant_be_short(const Symbol& symbol);
std::unexpected<LiveError> below_least(const Symbol& symbol, const InstrumentGrid& grid, double price);

// Whether somebody wants an order for so many whole lots. Who holds something can have a part of a lot too much or too little,
// and wants none for that.
bool is_meant(double held, double asked, double lots);
// Whether an order can't be sent though it is meant.
bool is_too_little(const InstrumentGrid& grid, double held, double asked, double price);

// What is wrong with a share of an account that lends no money, if anything: nobody means more than all of it.
std::optional<std::string> fault_of_share(double share);

// Whether an order can go beside what the account holds already.
Answer<void> check_conflicts(const OrderFlow& flow, const Symbol& symbol, double held, double target);

// Whether bars and venue tell of one thing. Nobody who is fed the prices of another coin, or old ones, wants to enter by them.
Answer<void> check_price(const Symbol& symbol, double fed, double traded);

}  // namespace torvex
