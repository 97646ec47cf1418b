// What somebody can carry with what he owns. Orders that come together share it: those that make room go first, a share
// of the account is cut to what is left by then, and an amount for which that is not enough is refused.
#pragma once

#include <optional>
#include <vector>

#include "snapshot/symbol.h"
#include "wallet/costs/deal.h"
#include "wallet/rules.h"

namespace torvex {

class SteppedBars;

// An order that brings what is held of a symbol to a target, in signed units.
struct Claim {
    Symbol symbol;
    OrderId id;
    double held, asked;
    double price;
    bool is_share;  // of the account
    Ceiling ceiling;
    double target = asked;  // what it gets
    std::optional<WalletError> refusal{};

    bool only_shrinks() const { return torvex::only_shrinks(held, target); }
    Turn turn() const { return {held, asked, id}; }
    double change() const { return target - held; }
};

struct Purse {
    double cash, equity, gross;
    // A paper account that is about to fill the orders at an open, and knows what they cost. As there, whoever holds more
    // than he can carry, and asks for even more, is brought back to that, and a position that is turned round counts as
    // large as it was.
    const SteppedBars* account = nullptr;

    // Puts the claims in their order, and cuts or refuses them.
    void fit(std::vector<Claim>& claims);

private:
    Deal deal(const Claim& claim) const;
    std::optional<double> room(const Deal& deal, const Claim& claim, double whole) const;
    std::optional<WalletError> cut(Claim& claim, double whole) const;
};

}  // namespace torvex
