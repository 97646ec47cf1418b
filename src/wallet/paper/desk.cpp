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

double Desk::beside(const Symbol& symbol, OrderId id, std::optional<double> holdings) const {
    if (is_aside(id)) return account.position(symbol) - aside->units(symbol);
    return holdings.value_or(0.0);
}

void Desk::put_aside(const Order& fill) {
    aside->cash -= fill.signed_units() * fill.price + fill.commission;
    const double held = aside->units(fill.symbol) + fill.signed_units();
    is_flat(held) ? aside->holdings.erase(fill.symbol) : void(aside->holdings[fill.symbol] = held);

    // The run's orders of the symbol stand beside other holdings now.
    const auto update = [&](auto& order) {
        if (is_aside(order.id)) return;
        if constexpr (requires { order.units; }) order.units += held - order.holdings.value_or(0.0);
        order.holdings = held;
    };
    if (Pending* order = account.pending.find(fill.symbol)) std::visit(update, *order);
    if (RestingLimit* order = account.limits.find(fill.symbol)) update(*order);
    if (Protective* legs = account.protective.find(fill.symbol)) {
        if (legs->stop) update(*legs->stop);
        if (legs->take_profit) update(*legs->take_profit);
    }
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
    account.pending.erase_if([&](const Pending& order) { return !is_aside(order.id()); });
    account.limits.erase_if([&](const RestingLimit& order) { return !is_aside(order.id); });
    account.protective.erase_if([&](Protective& legs) {
        legs.keep([&](const Leg& leg) { return is_aside(leg.id); });
        return legs.is_empty();
    });
}

double Desk::equity() const {
    const double whole = account.equity();
    if (!aside) return whole;
    const auto value = [&](const auto& held) { return held.second * account.price(held.first); };
    return whole - marked_sum(0.0, aside->holdings | std::views::transform(value)) - aside->cash;
}

double Desk::units_of(const Size& size, const Symbol& symbol, double beside, double price,
                      double equity) const {
    const double own = account.position(symbol) - beside;
    return torvex::units_of(size, price, {account.funds, equity, own, settings.leverage});
}

double Desk::target_of(const Pending& order, const Symbol& symbol, double price, double equity) const {
    const double beside = this->beside(symbol, order.id(), order.holdings());
    if (const auto* target = std::get_if<TargetOrder>(&order)) {
        return is_aside(target->id) ? beside + target->units : target->units;
    }
    const auto& sized = std::get<SizedOrder>(order);
    return beside + toward(sized.side, units_of(sized.size, symbol, beside, price, equity));
}

}  // namespace torvex
