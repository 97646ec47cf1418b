#include "portfolio/net.h"

#include <algorithm>

namespace torvex {

void Net::add(const Move& move) {
    flow.moves.push_back(move);
    flow.delta += move.delta;
}

// Of a position that all leave, roundings may remain.
double Net::target() const {
    const double units = held + flow.delta;
    return is_flat(units, held) ? 0.0 : units;
}

double Net::growth() const {
    const double growth = std::fabs(target()) - std::fabs(held);
    return is_flat(growth, held) ? 0.0 : std::fmax(growth, 0.0);
}

void Net::cut(double units) {
    const Side side = target() < 0.0 ? Side::sell : Side::buy;
    const double growing = sum(flow.moves, traded_on(side));
    if (units == 0.0 || growing == 0.0) return;
    for (Move& move : flow.moves) {
        if (toward(side, move.delta) > 0.0) move.delta *= 1.0 - units / growing;
    }
    flow.delta -= toward(side, units);
    shares -= toward(side, units);
}

bool Net::is_crossed() const {
    double most = 0.0;
    for (const Move& move : flow.moves) most = std::fmax(most, std::fabs(move.delta));
    return is_flat(flow.delta, most) && !is_flat(most);
}

SymbolTable<Net> netted(const Clearing& clearing, const Wallet& account) {
    SymbolTable<Net> nets;
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        for (const auto& [symbol, request] : clearing.requests[row]) {
            Net& net = nets[symbol];
            const double delta = request.target - clearing.ledgers[row].position(symbol);
            net.held = account.position(symbol).units;
            net.flow.symbol = symbol;
            net.add({row, delta, request.id, request});
            net.ceiling = std::fmin(net.ceiling, account.ceiling(symbol, request.size).multiple);
            if (request.size.is_share_of_account()) net.shares += request.target;
        }
    }
    for (auto& [symbol, net] : nets) {
        // An order that still waits for a bar is replaced, but not what siblings have asked for with it.
        const Flow* replaced = clearing.standing(symbol);
        if (!replaced) continue;
        for (const Move& move : replaced->moves) {
            if (std::ranges::find(net.flow.moves, move.row, &Move::row) == net.flow.moves.end()) net.add(move);
        }
    }
    return nets;
}

Growth growth_of(const Clearing& clearing, const Wallet& account, const SymbolTable<Net>& nets) {
    Growth growth;
    double gross = 0.0, ceiling = std::numeric_limits<double>::infinity();
    for (const auto& [symbol, net] : nets) {
        growth.asked += net.growth() * clearing.marks(symbol);
        ceiling = std::fmin(ceiling, net.ceiling);
    }
    if (growth.asked == 0.0) return growth;
    for (const auto& [symbol, units] : account.positions()) gross += std::fabs(units) * clearing.marks(symbol);
    growth.room = ceiling * clearing.equity({clearing.marks}) - gross;
    return growth;
}

void fit_to_room(SymbolTable<Net>& nets, const Clearing& clearing, const Growth& growth) {
    double room = growth.room;
    for (const auto& [symbol, net] : nets) room += net.shrinkage() * clearing.marks(symbol);
    const double missing = growth.asked - room;
    const bool is_shared = clearing.has_siblings() && nets.size() > 1;
    if (!is_shared || room <= 0.0 || missing <= tolerance(growth.asked)) return;
    for (auto& [symbol, net] : nets) net.cut(net.growth() * missing / growth.asked);
}

}  // namespace torvex
