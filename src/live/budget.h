// What an account can carry of the positions that are asked for together.
#pragma once

#include "live/order_flow.h"
#include "portfolio/marks.h"
#include "wallet/purse.h"
#include "wallet/wallet.h"

namespace torvex {

// What whoever trades owns, with what he was not told of yet.
Ledger owned_now(const OrderFlow& flow, const Wallet& account);

// What is held and what is asked for may have moved on since the last bar.
Marks prices_now(OrderFlow& flow, const Ledger& owned, const SymbolTable<Wish>& wishes);

struct Budget {
    OrderFlow& flow;
    const Wallet& account;
    const Marks& prices;
    Ledger owned = owned_now(flow, account);

    // In their order: those that only make a position smaller come first.
    std::vector<Claim> claims_of(const SymbolTable<Wish>& wishes) const;
    // Cuts purchases to what there is money for, or refuses them.
    void fit(std::vector<Claim>& purchases) const;
};

}  // namespace torvex
