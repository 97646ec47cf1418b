#include "metrics/positions.h"

#include <algorithm>

#include "wallet/rules.h"

namespace torvex {
namespace {

// A NaN is on neither side.
bool same_side(double left, double right) {
    return std::signbit(left) == std::signbit(right) && !std::isnan(left) && !std::isnan(right);
}

// What a fill closes of a position on the other side.
Trade closed_by(const BarFill& fill, double position, double entry_price, std::uint64_t entry_bar) {
    const double units = std::fmin(std::fabs(position), fill.fill.units);
    const double gain = position > 0.0 ? fill.fill.price - entry_price : entry_price - fill.fill.price;
    const double cost = units * entry_price;
    return {.entry_bar = entry_bar,
            .exit_bar = fill.bar,
            .side = position > 0.0 ? Side::buy : Side::sell,
            .units = units,
            .entry_price = entry_price,
            .exit_price = fill.fill.price,
            .pnl = gain * units,
            .return_ratio = cost > 0.0 ? gain * units / cost : 0.0};
}

}  // namespace

Positions::Positions(std::span<const OpenPosition> legs) {
    for (const OpenPosition& leg : legs) {
        legs_.push_back({leg, 0});
        open_ += !is_flat(leg.units);
    }
}

std::optional<Trade> Positions::book(const BarFill& fill) {
    const Fill& order = fill.fill;
    const double traded = order.signed_units();
    if (traded == 0.0) return std::nullopt;  // a stored blotter may hold orders that never filled
    const auto leg = std::ranges::find(
        legs_, order.symbol, [](const Leg& leg) -> auto& { return leg.open.symbol; });
    if (leg == legs_.end()) {
        legs_.push_back({{order.symbol, traded, order.price}, fill.bar});
        open_ += !is_flat(traded);
        return std::nullopt;
    }

    auto& [symbol, units, entry_price] = leg->open;
    const double before = std::exchange(units, units + traded);
    open_ -= !is_flat(before);
    open_ += !is_flat(units);
    if (same_side(before, traded)) {
        entry_price = (std::fabs(before) * entry_price + order.units * order.price) / std::fabs(units);
        return std::nullopt;
    }
    const Trade trade = closed_by(fill, before, entry_price, leg->entry_bar);
    if (is_flat(units)) {
        legs_.erase(leg);
    } else if (!same_side(before, units)) {
        entry_price = order.price;
        leg->entry_bar = fill.bar;
    }
    return trade;
}

void Positions::restart(std::uint64_t bar) {
    for (Leg& leg : legs_) leg.entry_bar = bar;
}

void Blotter::read(std::span<const BarFill> fills, std::uint64_t bars, std::uint64_t first_bar,
                   Positions positions) {
    trades.clear();
    exposed_bars = 0;
    std::vector<BarFill> in_order;
    if (!std::ranges::is_sorted(fills, {}, &BarFill::bar)) {
        in_order.assign(fills.begin(), fills.end());
        std::ranges::stable_sort(in_order, {}, &BarFill::bar);
        fills = in_order;
    }
    std::uint64_t reached = first_bar;
    const auto go_to = [&](std::uint64_t bar) {
        if (positions.any_open() && bar > reached) exposed_bars += bar - reached;
        reached = bar;
    };
    for (const BarFill& fill : fills) {
        go_to(std::min(fill.bar, first_bar + bars));
        if (const auto trade = positions.book(fill)) trades.push_back(*trade);
    }
    go_to(first_bar + bars);
}

}  // namespace torvex
