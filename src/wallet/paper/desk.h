// All that a paper wallet's orders are filled against.
#pragma once

#include "wallet/costs/trading_costs.h"
#include "wallet/order_log.h"
#include "wallet/paper/account.h"
#include "wallet/paper/settings.h"

namespace torvex {

// What a run leaves alone on an account that held something before: the user's holdings, and what his earlier
// orders still do. Neither counts for the run.
struct Aside {
    SymbolTable<double> holdings;  // signed units
    double cash = 0.0;             // what they have brought in since the run began, less what they cost
    OrderId first;                 // the run's first order

    double units(const Symbol& symbol) const;
};

struct Desk {
    PaperSettings settings;
    Account account;
    OrderLog log;
    SymbolTable<TradingCosts> costs;  // a symbol without an entry trades for free
    std::optional<Aside> aside;       // during a run

    const TradingCosts& costs_of(const Symbol& symbol) const;
    Ceiling ceiling() const { return {settings.exposure_ceiling()}; }

    // --- whose orders ---

    // Whether an order is older than the run that is on.
    bool is_aside(OrderId id) const { return aside && id < aside->first; }

    // What is held of a symbol, or during a run what the run holds of it.
    double own(const Symbol& symbol) const;
    SymbolTable<double> own_positions() const;  // some of them flat

    // What the account holds of an order's symbol apart from what the order is about.
    double beside(const Symbol& symbol, OrderId id, std::optional<double> holdings) const;
    Protective::Guarded guarded(const Symbol& symbol) const;

    // Takes the fill of an earlier order out of the run's account.
    void put_aside(const Fill& fill);

    // All that is held is the account's again. What still works of the run's orders keeps its share.
    void end_run();

    // Withdraws working orders; during a run only its own.
    void drop_orders_of(const Symbol& symbol);
    void drop_all_orders();

    // --- how much ---

    // The equity that an order may have a share of, where the whole account is worth so much at these prices.
    double equity_for(OrderId id, double whole, auto price_of) const {
        if (!aside || is_aside(id)) return whole;
        const auto value = [&](const auto& held) { return held.second * price_of(held.first); };
        return whole - marked_sum(aside->cash, aside->holdings | std::views::transform(value));
    }

    // The account's equity, or during a run the run's part of it.
    double equity() const;

    // The units that a size stands for, with so much held beside the order and the equity to share out.
    double units_of(const Size& size, const Symbol& symbol, double beside, double price, double equity) const;

    // The signed position that a queued market order asks for, with what is held beside it.
    double target_of(const Pending& order, const Symbol& symbol, double price, double equity) const;
};

}  // namespace torvex
