// The one way in which a paper account trades. Every fill goes through here: priced with the symbol's costs,
// tested against the cash and the exposure that the account allows, and booked whole or not at all.
#pragma once

#include "wallet/paper/desk.h"

namespace torvex {

// An order that has come to fill: bring the symbol's position to the target, at a price before costs.
struct Execution {
    Symbol symbol;
    OrderKind kind;
    OrderId id;
    double price;
    double target;
    double beside = 0.0;  // the part of the target that the order must leave as it is
};

// The rest of the book for an order. It counts only where the position grows, and is not added up elsewhere.
OtherPositions rest_beside(const Account& account, const Execution& order, Mark mark);

// Gives the fill, nothing where the position is at its target already, or the reason why the order is refused.
// `requested` is the target that was asked for before the order was fitted to the account.
std::expected<std::optional<Fill>, WalletError> fill_at(Desk& desk, Execution order,
                                                         const OtherPositions& rest, double requested);

// Fills an order with the rest of the book valued at the mark, and logs why where it can't. A fitted order
// shrinks to what the account can carry instead of being refused.
void execute(Desk& desk, Execution order, Mark mark, bool is_fitted, std::vector<Fill>& filled);

}  // namespace torvex
