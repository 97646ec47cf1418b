#include "wallet/paper/desk.h"

#include "wallet/target.h"

namespace torvex {
namespace {

// What the user's shorts have brought in. It is owed, so no run may take it for its own.
double owed(const Account& account, const SymbolTable<double>& holdings) {
    return marked_sum(0.0, holdings | std::views::transform([&](const auto& held) {
                               return std::fmax(-held.second, 0.0) * account.price(held.first);
                           }));
}

// A liquidation closes what everybody holds of a symbol. This is the run's part of it.
std::optional<Fill> part_of(const Fill& liquidation, double own, double others) {
    if (own == 0.0) return std::nullopt;
    Fill part = liquidation;
    part.side = own > 0.0 ? Side::sell : Side::buy;
    part.units = part.requested_units = std::fabs(own);
    part.commission *= part.units / (part.units + std::fabs(others));
    return part;
}

}  // namespace

const TradingCosts& Desk::costs_of(const Symbol& symbol) const {
    static const TradingCosts free;
    const TradingCosts* own = costs.find(symbol);
    return own ? *own : free;
}

double Desk::own(const Symbol& symbol) const {
    return account.run ? account.run->own.position(symbol) : account.position(symbol);
}

std::vector<Units> Desk::own_positions() const {
    return account.run ? account.run->own.held() : account.held();
}

double Desk::held(const Symbol& symbol, OrderId id, std::optional<double> holdings) const {
    const double owners = is_users(id) ? account.run->others_position(symbol) : own(symbol);
    return owners - holdings.value_or(0.0);
}

Guarded Desk::guarded(const Symbol& symbol) const {
    const ProtectiveOrders* legs = account.protective.find(symbol);
    const auto by = [&](const std::optional<ProtectiveOrder>& leg) {
        return leg ? held(symbol, leg->id, leg->holdings) : 0.0;
    };
    return legs ? Guarded{by(legs->stop), by(legs->take_profit)} : Guarded();
}

std::optional<Fill> Desk::book(const Fill& fill) {
    const Symbol& symbol = fill.symbol;
    account.funds -= fill.signed_units() * fill.price + fill.commission;
    const auto put = [&](SymbolTable<double>& held, double units) {
        is_flat(units) ? held.erase(symbol) : void(held[symbol] = units);
    };
    if (!account.run) {
        put(account.positions, account.position(symbol) + fill.signed_units());
        return fill;
    }

    RunPart& run = *account.run;
    std::optional<Fill> told;
    if (fill.kind == OrderKind::liquidation) {
        told = part_of(fill, run.own.position(symbol), run.others_position(symbol));
        run.others.erase(symbol);
    } else if (is_users(fill.id)) {
        put(run.others, run.others_position(symbol) + fill.signed_units());
    } else {
        told = fill;
    }
    if (told) run.own.apply(*told);
    put(account.positions, run.others_position(symbol) + run.own.position(symbol));
    return told;
}

void Desk::begin_run(std::span<const Units> owned) {
    if (account.run) return;
    RunPart run{{account.funds}, account.positions, account.next_id};
    for (const auto& [symbol, units] : owned) {
        run.own.positions[symbol].units = units;
        const double others = run.others_position(symbol) - units;
        is_flat(others, units) ? run.others.erase(symbol) : void(run.others[symbol] = others);
    }
    run.own.cash -= owed(account, run.others);
    account.run = std::move(run);
}

void Desk::end_run() {
    if (!account.run) return;
    const double whole = account.equity(account.prices()), share = is_flat(whole) ? 1.0 : equity() / whole;
    account.each_order([&](const Symbol& symbol, auto& order) {
        if (is_users(order.id)) return;
        const double others = account.run->others_position(symbol);
        if (others != 0.0) order.holdings = order.holdings.value_or(0.0) + others;
        if constexpr (requires { order.size; }) {
            if (order.size.kind == Size::Kind::value_fraction) order.size.number *= share;
        }
    });
    account.run.reset();
}

double Desk::target_of(const Pending& order, double held, double price, double equity) const {
    if (const auto* target = std::get_if<TargetOrder>(&order)) return target->units;
    const auto& sized = std::get<SizedOrder>(order);
    return torvex::target_of(sized.side, sized.size, price,
                             {funds_for(sized.id), equity, held, settings.leverage});
}

}  // namespace torvex
