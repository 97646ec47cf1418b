// Fills that answer no order of the children.
#include <algorithm>

#include "portfolio/shares.h"

namespace torvex {
namespace {

// What the owner of a holding gets of a fill that closes it. Once all of the order has filled, he is out, and what is left falls
// to his siblings.
double closed(GuardedHolding& holding, double held, const Fill& fill) {
    const double most = std::fmax(toward(fill.side, -held), 0.0);
    const bool is_out = fill.requested_units + kFlat >= kAll * std::fmin(std::fabs(holding.units), most);
    holding.units += fill.signed_units();
    return toward(fill.side, is_out ? most : std::fmin(fill.units, most));
}

// The only child of which a fill has closed all. Nothing, where there are several.
Moves close_one(Clearing& clearing, const Fill& fill) {
    Moves closed;
    for (const Move& own : clearing.holdings(fill.symbol)) {
        const double held = toward(fill.side, -own.delta);
        if (std::fabs(held - fill.units) <= kLot * held)
            closed.push_back({own.row, -own.delta, clearing.next_id.take()});
    }
    return closed.size() == 1 ? closed : Moves();
}

// What those get of a fill who wait for as much, though by another order.
Moves awaited(const Clearing& clearing, const Fill& fill) {
    const Flow* flow = clearing.waiting.find(fill.symbol);
    if (!flow || !(flow->delta * fill.signed_units() > 0.0)) return {};
    Fill wanted = fill;
    wanted.requested_units = std::fabs(flow->delta);
    wanted.units = std::fmin(fill.units, wanted.requested_units);
    return shares_of(clearing, *flow, wanted);
}

// Those whose triggers the price has reached, one after another.
Moves reached_by(Clearing& clearing, const Fill& fill) {
    std::vector<std::pair<double, Move>> reached;
    for (const Move& own : clearing.holdings(fill.symbol)) {
        const ExitLevels* levels = clearing.triggers[own.row].find(fill.symbol);
        const double held = toward(fill.side, -own.delta);
        if (!levels || !levels->of(fill.kind) || !(held > 0.0)) continue;
        const bool is_fallen_to = (fill.side == Side::sell) == (fill.kind == OrderKind::stop);
        const double level = *levels->of(fill.kind);
        reached.push_back({is_fallen_to ? -level : level, {own.row, held, {}}});
    }
    std::ranges::stable_sort(reached, {}, &std::pair<double, Move>::first);
    Moves shares;
    double rest = fill.units;
    for (const auto& [level, own] : reached) {
        const double units = rest >= kAll * own.delta ? own.delta : rest;
        rest = std::fmax(rest - units, 0.0);
        if (!is_flat(units)) shares.push_back({own.row, toward(fill.side, units), clearing.next_id.take()});
    }
    return shares;
}

}  // namespace

Moves shares_of_all(Clearing& clearing, const Fill& fill) {
    clearing.crossed.erase(fill.symbol);
    Moves shares = clearing.holdings(fill.symbol);
    for (Move& share : shares) share = {share.row, -share.delta, clearing.next_id.take()};
    const Flow* flow = clearing.waiting.find(fill.symbol);
    if (flow && flow->order < fill.id) clearing.waiting.erase(fill.symbol);
    return shares;
}

Moves shares_of_found(Clearing& clearing, const Fill& fill) {
    const std::optional order(fill.id);
    if (const auto own = std::ranges::find(clearing.guarded, order, &GuardedHolding::order);
        own != clearing.guarded.end())
        return {{own->owner, fill.signed_units(), clearing.next_id.take()}};
    if (const auto own = std::ranges::find(clearing.resting, order, &GuardedHolding::order);
        own != clearing.resting.end()) {
        const double held = clearing.position(own->owner, fill.symbol);
        return {{own->owner, closed(*own, held, fill), clearing.next_id.take()}};
    }
    // Nobody remembers whose order it was: a process has died since.
    if (is_protective(fill.kind)) {
        const Moves only = close_one(clearing, fill);
        return only.empty() ? reached_by(clearing, fill) : only;
    }
    if (is_flat(clearing.position(fill.symbol) + fill.signed_units(), fill.units))
        return shares_of_all(clearing, fill);
    if (clearing.is_closing || fill.kind != OrderKind::market) return {};
    // Of an order that was replaced while nobody knew whether it had arrived, or of a process that died before it was saved.
    Moves shares = awaited(clearing, fill);
    if (shares.empty()) shares = close_one(clearing, fill);
    if (const double rest = fill.signed_units() - sum(shares); !is_flat(rest, fill.units))
        shares.push_back({clearing.nobody(), rest, {}});  // until somebody asks for it
    return shares;
}

}  // namespace torvex
