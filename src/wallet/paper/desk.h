// All that a paper wallet's orders are filled against.
#pragma once

#include "wallet/costs/trading_costs.h"
#include "wallet/order_log.h"
#include "wallet/paper/account.h"
#include "wallet/paper/settings.h"

namespace torvex {

struct Desk {
    PaperSettings settings;
    Account account;
    OrderLog log;
    SymbolTable<TradingCosts> costs;  // a symbol without an entry trades for free
    double slippage_cost = 0.0;       // of all fills

    const TradingCosts& costs_of(const Symbol& symbol) const;
    Ceiling ceiling() const { return {settings.exposure_ceiling()}; }

    // --- whose orders ---

    // During a run every order is the run's or the user's; without one all are the account's.
    bool is_users(OrderId id) const { return account.run && id < account.run->first; }

    // What the owner of an order holds of its symbol. `holdings` are those that the order leaves alone.
    double held(const Symbol& symbol, OrderId id, std::optional<double> holdings) const;
    Guarded guarded(const Symbol& symbol) const;

    // Books a fill with its owner, and gives what is to be told of it: during a run that is the run's part.
    std::optional<Fill> book(const Fill& fill);

    void begin_run(std::span<const Units> owned);
    // All that is held is the account's again. What still works of the run's orders keeps its share.
    void end_run();

    // Of working orders that are to be withdrawn. During a run it withdraws only its own.
    auto is_own() const {
        return [this](OrderId id) { return !is_users(id); };
    }

    // --- how much: of the run, during one ---

    double own(const Symbol& symbol) const;
    std::vector<Units> own_positions() const;  // in the order of the symbols' texts
    double equity() const { return equity_for(account.next_id, account.prices()); }

    // The equity that an order may have a share of.
    double equity_for(OrderId id, const auto& price_of) const {
        return account.run && !is_users(id) ? account.run->own.equity(price_of) : account.equity(price_of);
    }

    double funds_for(OrderId id) const {
        return account.run && !is_users(id) ? account.run->own.cash : account.funds;
    }

    // The units that the size of an order stands for, where its owner holds so many.
    double units_of(const Size& size, OrderId id, double held, double price, double equity) const {
        return torvex::units_of(size, price, {funds_for(id), equity, held, settings.leverage});
    }

    // The signed position that a queued market order asks for.
    double target_of(const Pending& order, double held, double price, double equity) const;
};

}  // namespace torvex
