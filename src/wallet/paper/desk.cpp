#include "wallet/paper/desk.h"

namespace torvex {

double Aside::units(const Symbol& symbol) const {
    const double* held = holdings.find(symbol);
    return held ? *held : 0.0;
}

const TradingCosts& Desk::costs_of(const Symbol& symbol) const {
    static const TradingCosts free;
    const TradingCosts* own = costs.find(symbol);
    return own ? *own : free;
}

double Desk::own(const Symbol& symbol) const {
    return account.position(symbol) - (aside ? aside->units(symbol) : 0.0);
}

SymbolTable<double> Desk::own_positions() const {
    SymbolTable<double> own = account.positions;
    if (aside) {
        for (const auto& [symbol, held] : aside->holdings) own[symbol] -= held;
    }
    return own;
}

double Desk::beside(const Symbol& symbol, OrderId id, std::optional<double> holdings) const {
    return holdings.value_or(0.0) + (is_aside(id) ? own(symbol) : 0.0);
}

Protective::Guarded Desk::guarded(const Symbol& symbol) const {
    const Protective* legs = account.protective.find(symbol);
    const auto by = [&](const std::optional<Leg>& leg) {
        return leg ? account.position(symbol) - beside(symbol, leg->id, leg->holdings) : 0.0;
    };
    return legs ? Protective::Guarded{by(legs->stop), by(legs->take_profit)} : Protective::Guarded();
}

void Desk::put_aside(const Fill& fill) {
    aside->cash -= fill.signed_units() * fill.price + fill.commission;
    const double held = aside->units(fill.symbol) + fill.signed_units();
    is_flat(held) ? aside->holdings.erase(fill.symbol) : void(aside->holdings[fill.symbol] = held);

    // The run's orders of the symbol stand beside other holdings now.
    account.each_order([&](const Symbol& symbol, auto& order) {
        if (symbol == fill.symbol && !is_aside(order.id)) order.holdings = held;
    });
}

void Desk::end_run() {
    if (!aside) return;
    const double whole = account.equity(), share = is_flat(whole) ? 1.0 : equity() / whole;
    account.each_order([&](const Symbol&, auto& order) {
        if constexpr (requires { order.size; }) {
            if (order.size.kind == Size::Kind::value_fraction && !is_aside(order.id))
                order.size.number *= share;
        }
    });
    aside.reset();
}

void Desk::drop_orders_of(const Symbol& symbol) {
    const auto drop = [&](auto& orders, auto is_earlier) {
        const auto* order = orders.find(symbol);
        if (order && !is_earlier(*order)) orders.erase(symbol);
    };
    drop(account.pending, [&](const Pending& order) { return is_aside(order.id()); });
    drop(account.limits, [&](const RestingLimit& order) { return is_aside(order.id); });
    if (Protective* legs = account.protective.find(symbol)) {
        legs->keep([&](const Leg& leg) { return is_aside(leg.id); });
        if (legs->is_empty()) account.protective.erase(symbol);
    }
}

void Desk::drop_all_orders() {
    account.drop_orders([&](OrderId id) { return !is_aside(id); });
}

double Desk::equity() const {
    const auto close_of = [&](const Symbol& symbol) { return account.price(symbol); };
    return equity_for(account.next_id, account.equity(), close_of);
}

double Desk::units_of(const Size& size, const Symbol& symbol, double beside, double price,
                      double equity) const {
    const double own = account.position(symbol) - beside;
    return torvex::units_of(size, price, {account.funds, equity, own, settings.leverage});
}

double Desk::target_of(const Pending& order, const Symbol& symbol, double price, double equity) const {
    const double beside = this->beside(symbol, order.id(), order.holdings());
    if (const auto* target = std::get_if<TargetOrder>(&order)) return beside + target->units;
    const auto& sized = std::get<SizedOrder>(order);
    return beside + toward(sized.side, units_of(sized.size, symbol, beside, price, equity));
}

}  // namespace torvex
