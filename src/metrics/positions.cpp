#include "metrics/positions.h"

#include <algorithm>

#include "metrics/roundings.h"
#include "wallet/held.h"

namespace torvex {
namespace {

// A NaN is on neither side.
bool same_side(double left, double right) {
    return std::signbit(left) == std::signbit(right) && !std::isnan(left) && !std::isnan(right);
}

// What a fill closes of a position on the other side.
Trade closed_by(const BarFill& fill, double position, double entry_price, std::uint64_t entry_bar) {
    const double units = std::fmin(std::fabs(position), fill.fill.units);
    double rise = fill.fill.price - entry_price;
    if (is_rounding(rise / entry_price)) rise = 0.0;
    const double gain = position > 0.0 ? rise : 0.0 - rise;  // which is no negative zero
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

Positions::Positions(std::span<const OpenPosition> open) {
    for (const OpenPosition& position : open) open_.push_back({position, 0});
}

std::optional<Trade> Positions::book(const BarFill& fill) {
    const auto& [symbol, side, units, price, kind, id, commission, requested] = fill.fill;
    const double traded = fill.fill.signed_units();
    if (is_flat(traded)) return std::nullopt;  // a stored blotter may hold orders that never filled
    const auto open = std::ranges::find(
        open_, symbol, [](const Open& open) -> auto& { return open.position.symbol; });
    if (open == open_.end()) {
        open_.push_back({{symbol, traded, price}, fill.bar});
        return std::nullopt;
    }

    auto& [position, entry_bar, most] = *open;
    const double before = std::exchange(position.units, after_fill(position.units, traded, most));
    double& entry_price = position.entry_price;
    if (same_side(before, traded)) {
        entry_price = (std::fabs(before) * entry_price + units * price) / std::fabs(position.units);
        return std::nullopt;
    }
    const Trade trade = closed_by(fill, before, entry_price, entry_bar);
    if (position.units == 0.0) {
        open_.erase(open);
    } else if (!same_side(before, position.units)) {
        entry_price = price;
        entry_bar = fill.bar;
    }
    return trade;
}

std::vector<Units> Positions::held() const {
    std::vector<Units> held;
    for (const Open& open : open_) held.push_back({open.position.symbol, open.position.units});
    return held;
}

void Positions::restart(std::uint64_t bar) {
    for (Open& open : open_) open.entry_bar = bar;
}

void Positions::scale(double share) {
    for (Open& open : open_) open.position.units *= share;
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
