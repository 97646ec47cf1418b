// All that a paper wallet's orders are filled against, and the tests that an order must pass.
#pragma once

#include "wallet/costs/trading_costs.h"
#include "wallet/paper/account.h"
#include "wallet/paper/order_log.h"
#include "wallet/paper/settings.h"

namespace torvex {

struct Books {
    PaperSettings settings;
    Account account;
    OrderLog log;
    SymbolTable<TradingCosts> costs;  // a symbol without an entry trades for free

    const TradingCosts& costs_of(const Symbol& symbol) const;

    // Whether the account can't pay a price out of its cash. An account that may borrow always can.
    bool lacks_cash(double cost) const;

    // Whether a position of this gross value, beside the rest of the book, is more than the equity may carry.
    bool exceeds_ceiling(double gross, double equity, double rest_gross) const;

    // The units that a size stands for at a price, never negative.
    double units_of(const Size& size, double price, double equity, double position) const;

    // The signed position that a queued market order asks for.
    double target_of(const Pending& order, const Symbol& symbol, double price, double equity) const;
};

// How far an excess over an amount of money may go before it counts.
inline double tolerance(double amount) { return std::fmax(std::fabs(amount), 1.0) * 1e-8; }

}  // namespace torvex
