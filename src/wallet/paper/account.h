// The condition of a paper account: all that is saved with it, and all that its next bar depends on beside its
// settings.
#pragma once

#include <ranges>

#include "wallet/ledger.h"
#include "wallet/paper/working_orders.h"

namespace torvex {

// The last bar of a symbol. A bar without a close has the last price that was known in its place: what is held must
// not be worth nothing, or an unknown amount, for the sake of one gap in the data.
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

// The price at which a position is valued. It is the last close for a symbol that has no bar among those being fed.
enum class Mark {
    close,
    open,    // of the bar being fed
    before,  // the close before that bar
};

// A run that trades on the account, beside what its user holds.
struct RunPart {
    Ledger own;                  // what the run owns
    SymbolTable<double> others;  // signed units of the user
    OrderId first;               // the run's first order: older ones are the user's

    double others_position(const Symbol& symbol) const {
        const double* units = others.find(symbol);
        return units ? *units : 0.0;
    }

    static constexpr const char* name = "struct RunPart";
    static constexpr auto fields() {
        return std::tuple{state("own", &RunPart::own), state("others", &RunPart::others),
                          state("first", &RunPart::first)};
    }
};

struct Account {
    SymbolTable<double> positions;  // signed units, none of them flat
    SymbolTable<Quote> bars;
    SymbolTable<Pending> pending;
    SymbolTable<ProtectiveOrders> protective;
    SymbolTable<RestingLimit> limits;
    double funds = 0.0;
    double initial_funds = 0.0;
    OrderId next_id;
    std::optional<std::int64_t> last_bar_time;  // in milliseconds since 1970
    // Held symbols that the last bars lacked, and the time of the last one that had them. What holding them costs is
    // charged on their next. Bars without times are counted instead.
    std::optional<SymbolTable<std::int64_t>> unpaid_since;
    std::optional<SymbolTable<std::uint64_t>> unpaid_bars;
    std::optional<SymbolTable<double>> unpaid_rates;  // of funding that was due since
    std::optional<RunPart> run;                       // that is on

    std::uint64_t bar_number = 1;  // of the bar that is being fed, or that comes next; not saved

    double position(const Symbol& symbol) const;
    std::vector<Units> held() const;                                    // in the order of the symbols' texts
    double price(const Symbol& symbol, Mark mark = Mark::close) const;  // 0 for a symbol that was never fed
    // At which a position can be closed at once. The last price may lie outside of what a bar without a close has
    // traded at.
    double closing_price(const Symbol& symbol) const;
    auto prices(Mark mark = Mark::close) const {
        return [this, mark](const Symbol& symbol) { return price(symbol, mark); };
    }
    double equity(const auto& price_of) const {
        return marked_sum(funds, positions | std::views::transform([&](const auto& held) {
                                     return held.second * price_of(held.first);
                                 }));
    }

    // In the order in which they are to be closed: longs before shorts, whose buying back they pay for, and the
    // lowest price first.
    std::vector<Symbol> closing_order(std::span<const Units> open) const;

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

    // Withdraws the working orders whose ids the question holds for: all, those of a symbol, or of these the ones
    // that may open a position.
    void drop_orders(auto is_to_go) {
        pending.erase_if([&](const Pending& order) { return is_to_go(order.id()); });
        limits.erase_if([&](const RestingLimit& order) { return is_to_go(order.id); });
        protective.erase_if([&](ProtectiveOrders& orders) { return orders.drop(is_to_go); });
    }
    void drop_entries(const Symbol& symbol, auto is_to_go) {
        pending.erase_if(symbol, [&](const Pending& order) { return is_to_go(order.id()); });
        limits.erase_if(symbol, [&](const RestingLimit& order) { return is_to_go(order.id); });
    }
    void drop_orders(const Symbol& symbol, auto is_to_go) {
        drop_entries(symbol, is_to_go);
        protective.erase_if(symbol, [&](ProtectiveOrders& orders) { return orders.drop(is_to_go); });
    }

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
                          defaulted("last_bar_time", &Account::last_bar_time),
                          added("run", &Account::run),
                          added("unpaid_since", &Account::unpaid_since),
                          added("unpaid_bars", &Account::unpaid_bars),
                          added("unpaid_rates", &Account::unpaid_rates)};
    }
};

}  // namespace torvex
