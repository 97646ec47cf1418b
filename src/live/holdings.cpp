#include "live/holdings.h"

#include <ranges>

namespace torvex {

bool has_holdings(const OrderFlow& flow, const Symbol& symbol) {
    const std::vector<LiveHolding>& holdings = flow.trader().holdings;
    return std::ranges::find(holdings, symbol, &LiveHolding::symbol) != holdings.end();
}

void drop_who_has_left(OrderFlow& flow) {
    if (!flow.state.run) return;
    const std::vector<LiveHolding> all = flow.state.run->holdings;
    std::erase_if(flow.state.run->holdings, [&](const LiveHolding& leaving) {
        if (!leaving.is_leaving) return false;
        double left = flow.own(leaving.symbol);
        for (const LiveHolding& holding : all) {
            if (holding.symbol == leaving.symbol && !holding.is_leaving) left -= holding.units;
        }
        return left * leaving.units <= 0.0 || !flow.is_sellable(leaving.symbol, left);
    });
}

void size_last_holding(OrderFlow& flow, const Symbol& symbol) {
    if (!flow.state.run) return;
    double rest = flow.own(symbol);
    LiveHolding* last = nullptr;
    for (LiveHolding& holding : flow.state.run->holdings) {
        if (holding.symbol != symbol || holding.is_leaving) continue;
        if (last) rest -= last->units;
        last = &holding;
    }
    if (last && last->units * rest > 0.0) last->units = rest;
}

void drop_what_was_not_bought(OrderFlow& flow, const Symbol& symbol) {
    if (!flow.state.run) return;
    std::vector<LiveHolding>& holdings = flow.state.run->holdings;
    double excess = -flow.own(symbol);
    for (const LiveHolding& holding : holdings) {
        if (holding.symbol == symbol) excess += holding.units;
    }
    for (LiveHolding& last : holdings | std::views::reverse) {
        if (last.symbol != symbol || last.is_leaving || last.units * excess <= 0.0) continue;
        const double dropped = std::copysign(std::fmin(std::fabs(excess), std::fabs(last.units)), excess);
        last.units -= dropped;
        excess -= dropped;
    }
}

void share_with_left(OrderFlow& flow, const Symbol& symbol, OrderKind kind, const Guard& guard) {
    double units = std::fabs(guard.size.number) - std::fabs(flow.own(symbol));
    for (const LiveHolding& left : flow.state.user.holdings) {
        if (left.symbol == symbol) units += std::fabs(left.units);
    }
    for (LiveHolding& left : flow.state.user.holdings) {
        if (left.symbol != symbol) continue;
        left.guards.of(kind) = guard;
        if (guard.size.kind == Size::Kind::units) {
            left.guards.of(kind)->size = Size::units(std::fmax(units, 0.0));
            units -= std::fabs(left.units);
        }
    }
}

}  // namespace torvex
