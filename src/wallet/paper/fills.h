// The one way in which a paper account trades. Every fill goes through here: priced with the symbol's costs,
// tested against the cash and the exposure that the account allows, and booked whole or not at all.
#pragma once

#include "wallet/paper/desk.h"
#include "wallet/paper/exposure.h"

namespace torvex {

// An order that has come to fill: bring what its owner holds of the symbol to the target, at a price before costs.
struct Execution {
    Symbol symbol;
    OrderKind kind;
    OrderId id;
    double price;
    double held;              // by the order's owner
    double target;            // for him
    bool keeps_held = false;  // where there is no room for more, it takes nothing away
    bool is_carried = false;  // whatever the account as a whole could carry

    bool only_shrinks() const { return torvex::only_shrinks(held, target); }
};

// Gives whether the order has traded, which it doesn't where the position is at its target already, or the reason
// why it is refused. `requested` is the target that was asked for before the order was fitted to the account.
std::expected<bool, WalletError> fill_at(Desk& desk, Execution&& order, Exposure& exposure, double requested,
                                         std::vector<Fill>& filled);

// Fills an order, and logs why where it can't. A fitted order shrinks to what the account can carry instead of
// being refused.
void execute(Desk& desk, Execution&& order, Exposure& exposure, bool is_fitted, std::vector<Fill>& filled);

}  // namespace torvex
