#include "metrics/positions.h"

#include <algorithm>

#include "metrics/ratios.h"

namespace torvex {
namespace {

bool is_open(double units) { return std::fabs(units) > kFlat; }

// A NaN is on neither side.
bool same_side(double left, double right) {
    return std::signbit(left) == std::signbit(right) && !std::isnan(left) && !std::isnan(right);
}

}  // namespace

Positions::Positions(std::span<const OpenLeg> legs) {
    for (const OpenLeg& leg : legs) {
        legs_.push_back({leg, 0});
        open_ += is_open(leg.units);
    }
}

std::optional<Trade> Positions::book(const Fill& fill) {
    const Order& order = fill.order;
    const double traded = order.signed_units();
    const auto leg = std::ranges::find(
        legs_, order.symbol, [](const Leg& leg) -> auto& { return leg.open.symbol; });
    if (leg == legs_.end()) {
        legs_.push_back({{order.symbol, traded, order.price}, fill.bar});
        open_ += is_open(traded);
        return std::nullopt;
    }

    auto& [symbol, units, entry_price] = leg->open;
    const double left = units + traded;
    open_ -= is_open(units);
    open_ += is_open(left);
    if (same_side(units, traded)) {
        entry_price = (std::fabs(units) * entry_price + order.units * order.price) / std::fabs(left);
        units = left;
        return std::nullopt;
    }

    const double closed = std::fmin(std::fabs(units), order.units);
    const double pnl = (units > 0.0 ? order.price - entry_price : entry_price - order.price) * closed;
    const double cost = closed * entry_price;
    const Trade trade = {.entry_bar = leg->entry_bar,
                         .exit_bar = fill.bar,
                         .side = units > 0.0 ? Side::buy : Side::sell,
                         .units = closed,
                         .entry_price = entry_price,
                         .exit_price = order.price,
                         .pnl = pnl,
                         .return_ratio = cost > 0.0 ? pnl / cost : 0.0};
    if (std::fabs(left) <= kFlat) {
        legs_.erase(leg);
    } else {
        if (!same_side(units, left)) {
            entry_price = order.price;
            leg->entry_bar = fill.bar;
        }
        units = left;
    }
    return trade;
}

void Positions::restart(std::uint64_t bar) {
    for (Leg& leg : legs_) leg.entry_bar = bar;
}

Blotter::Blotter(std::span<const Fill> fills, std::uint64_t bars, std::uint64_t first_bar,
                 Positions positions) {
    std::uint64_t reached = first_bar, exposed = 0;
    const auto go_to = [&](std::uint64_t bar) {
        if (positions.any_open() && bar > reached) exposed += bar - reached;
        reached = bar;
    };
    for (const Fill& fill : fills) {
        go_to(fill.bar);
        if (const auto trade = positions.book(fill)) trades.push_back(*trade);
    }
    go_to(first_bar + bars);
    exposure = share_of(static_cast<double>(exposed), bars);
}

}  // namespace torvex
