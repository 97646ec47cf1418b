// The condition of a paper account: all that is saved with it, and all that its next bar depends on beside its
// settings.
#pragma once

#include <ranges>

#include "wallet/marked_sum.h"
#include "wallet/paper/working_orders.h"
#include "wallet/rules.h"
#include "wallet/symbol_table.h"

namespace torvex {

// The last bar of a symbol.
struct Quote {
    Candle bar{};
    double close_before = 0.0;     // the close of the bar that it replaced
    std::uint64_t bar_number = 0;  // the account's bar that it belongs to

    Json save() const { return torvex::save(bar); }
    Status load(const Json& saved) { return torvex::load(saved, bar); }
};

// A symbol of the bar being fed.
struct Fed {
    const Symbol* symbol;
    const Quote* quote;
};

// The price at which a position is valued.
enum class Mark {
    close,
    open,  // of the bar being fed; the last close of a symbol without one
};

// The value of all positions but one. A gap in the data must not lift the limits on the others: a long that has
// no price at the moment counts for nothing, and such a short makes both sums NaN, beside which nothing grows.
struct OtherPositions {
    double value = 0.0;
    double gross = 0.0;
};

struct Account {
    SymbolTable<double> positions;  // signed units, none of them flat
    SymbolTable<Quote> bars;
    SymbolTable<Pending> pending;
    SymbolTable<Protective> protective;
    SymbolTable<RestingLimit> limits;
    double funds = 0.0;
    double initial_funds = 0.0;
    OrderId next_id;
    std::optional<std::int64_t> last_bar_time;  // in milliseconds since 1970

    std::uint64_t bar_number = 1;  // of the bar that is being fed, or that comes next; not saved

    double position(const Symbol& symbol) const;
    double price(const Symbol& symbol, Mark mark = Mark::close) const;  // 0 for a symbol that was never fed
    double equity(Mark mark = Mark::close) const;
    double equity_at(const Symbol& symbol, double at) const;  // with the symbol valued at a price of its own
    OtherPositions other_positions(const Symbol& symbol, Mark mark) const;

    // Positions in the order in which they are to be closed: longs before shorts, whose buying back they pay
    // for, and the lowest price first.
    std::vector<Symbol> closing_order(const SymbolTable<double>& open) const;

    // Shows action(symbol, order) every order that works, whatever its type.
    void each_order(auto action) {
        for (auto& [symbol, pending] : this->pending) {
            std::visit([&](auto& order) { action(symbol, order); }, pending);
        }
        for (auto& [symbol, order] : limits) action(symbol, order);
        for (auto& [symbol, legs] : protective) {
            if (legs.stop) action(symbol, *legs.stop);
            if (legs.take_profit) action(symbol, *legs.take_profit);
        }
    }

    // Withdraws the working orders whose ids the question holds for.
    void drop_orders(auto is_to_go) {
        pending.erase_if([&](const Pending& order) { return is_to_go(order.id()); });
        limits.erase_if([&](const RestingLimit& order) { return is_to_go(order.id); });
        protective.erase_if([&](Protective& legs) {
            legs.keep([&](const Leg& leg) { return !is_to_go(leg.id); });
            return legs.is_empty();
        });
    }

    bool is_untouched() const;  // nothing held, and no order working
    void drop_all_orders();

    static constexpr const char* name = "struct WalletSnapshot";
    static constexpr auto fields() {
        return std::tuple{state("positions", &Account::positions),
                          state("bars", &Account::bars),
                          state("pending", &Account::pending),
                          state("protective", &Account::protective),
                          state("limits", &Account::limits),
                          state("funds", &Account::funds),
                          state("initial_funds", &Account::initial_funds),
                          state("next_id", &Account::next_id),
                          defaulted("last_bar_time", &Account::last_bar_time)};
    }
};

}  // namespace torvex
