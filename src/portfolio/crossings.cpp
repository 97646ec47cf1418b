// What the children trade with each other. Of that the account hears nothing.
#include <algorithm>
#include <set>

#include "portfolio/shares.h"

namespace torvex {
namespace {

Fill exchange_at(const Symbol& symbol, double price) {
    return {symbol, Side::buy, 0.0, price, OrderKind::market, {}, 0.0, 0.0};
}

// As much as the side with the smaller demand wants.
Moves exchanged(const Flow& flow) {
    const double bought = sum(flow.moves, traded_on(Side::buy)), sold = sum(flow.moves, traded_on(Side::sell));
    const double traded = std::fmin(bought, sold);
    Moves shares = flow.moves;
    for (Move& share : shares) share.delta *= traded > 0.0 ? traded / (share.delta > 0.0 ? bought : sold) : 0.0;
    return shares;
}

// A stop may have traded since they agreed. Who wanted less of a position has none then, and not one on the other side, which he
// would go on with. What he can't give is nobody's.
void keep_sides(const Clearing& clearing, const Symbol& symbol, Moves& shares) {
    for (Move& share : shares) {
        const double held = clearing.ledgers[share.row].position(symbol), after = held + share.delta;
        const bool is_wanted =
            share.request ? share.request->wants(after) : std::fabs(after) > kLot * std::fabs(share.delta);
        if (held * after <= 0.0 && after != 0.0 && !is_wanted) share.delta = -held;
    }
    if (const double rest = -sum(shares); !is_flat(rest)) shares.push_back({clearing.nobody(), rest, {}});
}

}  // namespace

std::vector<FillShare> Clearing::trade_crossed(const Snapshot& bar) {
    std::vector<FillShare> given;
    for (auto& [symbol, flow] : std::exchange(crossed, {})) {
        const Candle* candle = bar.bar_of(symbol);
        if (!candle) {  // it waits for one, as an order of the account does
            crossed[symbol] = std::move(flow);
            continue;
        }
        const double open = opening(*candle);
        if (!is_price(open)) {
            turn_down(flow, is_price(candle->open) ? WalletError::price_outside_candle
                                                   : WalletError::non_positive_price);
            continue;
        }
        Moves shares = exchanged(flow);
        keep_sides(*this, symbol, shares);
        std::ranges::move(give(shares, exchange_at(symbol, open)), std::back_inserter(given));
    }
    return given;
}

// Where the account refuses an order, it has filled nothing of it. The children still trade with each other as far as
// they can: an exit must not fail because a sibling can't pay for more, or holds too much on the other side. But where there was
// no price, there was none for them either.
void Clearing::turn_down(const Flow& flow, WalletError error) {
    if (error == WalletError::price_outside_candle || error == WalletError::non_positive_price) {
        for (const Move& move : flow.moves) {
            if (!is_flat(move.delta)) reject(move.row, move.id, flow.symbol, error);
        }
        return;
    }
    Fill nothing = exchange_at(flow.symbol, 0.0);
    nothing.requested_units = std::fabs(flow.delta);
    Moves shares = shares_of(*this, flow, nothing);
    if (const double rest = -sum(shares); !is_flat(rest)) share_among_holders(*this, flow.symbol, rest, shares);
    for (std::size_t i = 0; i < flow.moves.size(); ++i) {
        const Move& asked = flow.moves[i];
        shares[i].request.reset();
        if (is_flat(asked.delta) || !is_flat(shares[i].delta - asked.delta))
            reject(asked.row, asked.id, flow.symbol, error);
    }
    const auto trades = [](const Move& share) { return !is_flat(share.delta); };
    if (std::ranges::any_of(shares, trades))
        crossed[flow.symbol] = {.symbol = flow.symbol, .moves = shares, .is_at_venue = flow.is_at_venue};
}

std::vector<FillShare> Clearing::close_out() {
    crossed.clear();  // as the account drops its orders
    std::set<Symbol> held;
    for (const Ledger& ledger : ledgers) {
        for (const auto& entry : ledger.positions) held.insert(entry.first);
    }
    std::vector<FillShare> given;
    for (const Symbol& symbol : held) {
        if (!is_flat(position(symbol))) continue;
        const Fill exchange = exchange_at(symbol, marks(symbol));
        Moves shares = shares_of_all(*this, exchange);
        share_rest(*this, exchange, shares);
        std::ranges::move(give(shares, exchange), std::back_inserter(given));
    }
    return given;
}

}  // namespace torvex
