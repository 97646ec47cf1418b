#include <algorithm>

#include "portfolio/shares.h"

namespace torvex {
namespace {

// An order that the account has cut is filled, but not for everyone.
void tell_who_got_nothing(Clearing& clearing, const Flow& flow, const Moves& shares) {
    for (const Move& asked : flow.moves) {
        const auto is_for_him = [&](const Move& share) {
            return share.row == asked.row && !is_flat(share.delta);
        };
        if (!is_flat(asked.delta) && std::ranges::none_of(shares, is_for_him))
            clearing.reject(asked.row, asked.id, flow.symbol, WalletError::exposure_limit);
    }
}

// Those who wanted to be out by an order, or on the other side.
Moves leavers(const Clearing& clearing, const Flow& flow) {
    Moves leavers = flow.moves;
    std::erase_if(leavers, [&](const Move& move) {
        const double held = clearing.ledgers[move.row].position(flow.symbol);
        const double target = held + move.delta;
        return is_flat(held) || (held * target > 0.0 && !is_flat(target, held));
    });
    return leavers;
}

// A position has turned round. What the other side would have set off at the price already was not meant for it.
void keep_for_new_side(ExitLevels& levels, bool is_long, double price) {
    auto& [stop, take_profit] = levels;
    if (stop && (is_long ? price <= *stop : price >= *stop)) stop.reset();
    if (take_profit && (is_long ? price >= *take_profit : price <= *take_profit)) take_profit.reset();
}

// Books one share.
void book(Clearing& clearing, const Move& share, const Fill& fill) {
    Ledger& ledger = clearing.ledgers[share.row];
    const double before = ledger.position(fill.symbol);
    ledger.apply(fill);
    const double after = ledger.position(fill.symbol);
    if (Flow* flow = clearing.waiting.find(fill.symbol)) flow->trade_beside(share.row, after - before);
    if (!share.is_rest && std::fabs(after) < std::fabs(before)) {
        for (SymbolTable<Flow>* flows : {&clearing.waiting, &clearing.crossed}) {
            Flow* flow = flows->find(fill.symbol);
            if (flow && flow->is_at_venue) flow->end_resize(share.row, before);
        }
    }
    if (after == 0.0) {
        clearing.triggers[share.row].erase(fill.symbol);
    } else if (ExitLevels* own = clearing.triggers[share.row].find(fill.symbol); own && before * after < 0.0) {
        keep_for_new_side(*own, after > 0.0, clearing.marks(fill.symbol));
    }
}

// The order that an answer of the account is about. The first answer ends it.
std::optional<Flow> take_flow(Clearing& clearing, const Symbol& symbol, OrderId id, OrderKind kind) {
    const Flow* flow = clearing.waiting.find(symbol);
    const bool is_meant = flow && (flow->order ? *flow->order == id : kind == OrderKind::market);
    return is_meant ? clearing.waiting.take(symbol) : std::nullopt;
}

}  // namespace

// Those who trade the way that the account did pay its commission.
std::vector<FillShare> Clearing::give(const Moves& shares, const Fill& fill) {
    const auto paying = traded_on(fill.side);
    const double all_paying = sum(shares, paying);
    std::vector<FillShare> given;
    for (const Move& share : shares) {
        if (is_flat(share.delta)) continue;
        Fill own = fill;
        own.side = side_of(share.delta);
        own.units = own.requested_units = std::fabs(share.delta);
        own.commission = all_paying > 0.0 ? fill.commission * paying(share) / all_paying : 0.0;
        own.id = share.id;
        if (share.is_rest && is_protective(fill.kind)) own.kind = OrderKind::market;  // it was no stop of his
        book(*this, share, own);
        if (share.row != nobody()) given.push_back({share.row, std::move(own)});
    }
    return given;
}

std::vector<FillShare> Clearing::on_fill(const Fill& fill) {
    const std::optional<Flow> flow = take_flow(*this, fill.symbol, fill.id, fill.kind);
    Moves shares = flow ? shares_of(*this, *flow, fill) : shares_of_found(*this, fill);
    share_rest(*this, fill, shares);
    if (flow && is_cut(fill)) {
        tell_who_got_nothing(*this, *flow, shares);
        cut_exits.push_back({fill.symbol, leavers(*this, *flow), 0.0, flow->order});
    }
    return give(shares, fill);
}

bool Clearing::on_reject(const Rejection& rejection) {
    const auto& [id, symbol, error, kind] = rejection;
    if (const std::optional<Flow> flow = take_flow(*this, symbol, id, kind)) {
        turn_down(*flow, error);
        return true;
    }
    const std::optional order(id);
    if (const auto own = std::ranges::find(resting, order, &GuardedHolding::order); own != resting.end()) {
        rejections.push_back({own->owner, rejection});
        return true;
    }
    const auto cut = std::ranges::find(cut_exits, order, &Flow::order);
    if (cut == cut_exits.end()) return false;
    for (const Move& move : cut->moves) {
        const bool is_still_in = ledgers[move.row].position(symbol) * move.delta < 0.0;
        if (is_still_in) reject(move.row, move.id, symbol, error);
    }
    return true;
}

std::vector<FillShare> Clearing::update(const Snapshot& bar) {
    cut_exits.clear();
    std::vector<FillShare> given = trade_crossed(bar);
    for (const auto& [symbol, candle] : symbol_bars.of(bar)) {
        if (std::isfinite(candle.close)) marks[symbol] = candle.close;
        if (Flow* flow = waiting.find(symbol)) flow->stands = false;
    }
    return given;
}

}  // namespace torvex
