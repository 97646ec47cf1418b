#include <ranges>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

using Given = std::vector<ChildOrder>;

bool is_price(double price) { return std::isfinite(price) && price > 0.0; }

// The same fill for other units.
Order part_of(const Order& fill, double units, double commission) {
    Order part = fill;
    part.side = units > 0.0 ? Side::buy : Side::sell;
    part.units = part.requested_units = std::fabs(units);
    part.commission = commission;
    return part;
}

// Each one's share of a whole, or nothing where the weights come to nothing.
std::vector<double> shares_of(std::ranges::input_range auto&& weights) {
    std::vector<double> shares;
    double whole = 0.0;
    for (const double weight : weights) whole += shares.emplace_back(std::fabs(weight));
    if (is_flat(whole)) return {};
    for (double& share : shares) share /= whole;
    return shares;
}

// Books one child's part.
void book_part(Clearing& clearing, std::uint64_t row, const Order& fill) {
    Ledger& ledger = clearing.ledgers[row];
    const double before = ledger.position(fill.symbol);
    ledger.apply(fill);
    const double after = ledger.position(fill.symbol);
    if (after == 0.0) {
        clearing.triggers[row].erase(fill.symbol);
    } else if (Triggers* own = clearing.triggers[row].find(fill.symbol); own && before * after < 0.0) {
        own->keep_for_new_side(after > 0.0, price_of(clearing.marks, fill.symbol));
    }
}

// Gives the children their parts of a fill. Those who trade the way that the account did pay its commission.
void give(Clearing& clearing, std::span<const Flow::Leg> parts, const Order& fill, Given& given) {
    const auto paying = [&](const Flow::Leg& part) { return std::fmax(toward(fill.side, part.delta), 0.0); };
    double all_paying = 0.0;
    for (const Flow::Leg& part : parts) all_paying += paying(part);
    for (const Flow::Leg& part : parts) {
        if (is_flat(part.delta)) continue;
        const double share = all_paying > 0.0 ? paying(part) / all_paying : 0.0;
        Order own = part_of(fill, part.delta, share * fill.commission);
        own.id = part.id;
        book_part(clearing, part.row, own);
        given.push_back({part.row, std::move(own)});
    }
}

// What fills without an order of the children goes to those who hold the symbol on the account's side. Where it leaves the
// account with nothing every ledger closes, and what the children have asked for before is void.
void share_among_holders(Clearing& clearing, const Order& fill, Given& given) {
    const Symbol& symbol = fill.symbol;
    std::vector<double> held;
    double whole = 0.0;
    for (const Ledger& ledger : clearing.ledgers) whole += held.emplace_back(ledger.position(symbol));
    const auto on_side = [&](double units) { return is_flat(whole) || units * whole > 0.0 ? units : 0.0; };
    const std::vector<double> shares = shares_of(held | std::views::transform(on_side));
    if (shares.empty()) return;

    const bool closes = is_flat(whole + fill.signed_units());
    std::vector<Flow::Leg> parts;
    for (std::size_t row = 0; row < held.size(); ++row) {
        const double units = closes ? -held[row] : shares[row] * fill.signed_units();
        if (!is_flat(units)) parts.push_back({row, units, clearing.next_id.take()});
    }
    give(clearing, parts, fill, given);
    if (!closes) return;
    clearing.crossed.erase(symbol);
    const Flow* flow = clearing.waiting.find(symbol);
    if (flow && flow->order < fill.id) clearing.waiting.erase(symbol);
}

// Everyone gets what he asked for. What the account has traded beyond that, or short of it, is shared by those who then hold
// the symbol: who wanted to be out of it is out.
void share_out(Clearing& clearing, const Flow& flow, const Order& fill, Given& given) {
    const auto held = [&](const Flow::Leg& leg) {
        return clearing.ledgers[leg.row].position(fill.symbol) + leg.delta;
    };
    std::vector<double> shares = shares_of(flow.legs | std::views::transform(held));
    if (shares.empty()) shares = shares_of(flow.legs | std::views::transform(&Flow::Leg::delta));
    if (shares.empty()) return share_among_holders(clearing, fill, given);
    std::vector<Flow::Leg> parts = flow.legs;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        parts[i].delta = shares[i] * fill.signed_units() + (parts[i].delta - shares[i] * flow.delta);
    }
    give(clearing, parts, fill, given);
}

// A trigger takes off what its child holds. That can be less than the trigger was placed for, where an order of the child
// has filled short in the meantime.
void fire_trigger(Clearing& clearing, std::uint64_t owner, const Order& fill, Given& given) {
    const double held = std::fmax(toward(fill.side, -clearing.ledgers[owner].position(fill.symbol)), 0.0);
    const double own = is_flat(fill.units - held) ? fill.units : std::fmin(fill.units, held);
    const auto take = [&](double units) {
        return part_of(fill, toward(fill.side, units), fill.commission * units / fill.units);
    };
    const Flow::Leg part{owner, toward(fill.side, own), clearing.next_id.take()};
    give(clearing, {&part, 1}, take(own), given);
    if (own < fill.units) share_among_holders(clearing, take(fill.units - own), given);
}

// The order that an answer of the account is about. The first answer ends it.
std::optional<Flow> take_flow(Clearing& clearing, const Symbol& symbol, OrderId id, OrderKind kind) {
    const Flow* flow = clearing.waiting.find(symbol);
    const bool is_meant = flow && (flow->order ? *flow->order == id : kind == OrderKind::market);
    return is_meant ? clearing.waiting.take(symbol) : std::nullopt;
}

const std::uint64_t* owner_of(const Clearing& clearing, const Symbol& symbol, OrderKind kind) {
    if (kind == OrderKind::stop) return clearing.stop_owners.find(symbol);
    return kind == OrderKind::take_profit ? clearing.take_profit_owners.find(symbol) : nullptr;
}

}  // namespace

std::vector<ChildOrder> Clearing::update(const Snapshot& bar) {
    std::vector<ChildOrder> given;
    for (const auto& [symbol, flow] : std::exchange(crossed, {})) {
        const Candle* candle = bar.bar_of(symbol);
        const double price = candle && is_price(candle->open) ? candle->open : price_of(marks, symbol);
        share_out(*this, flow, {symbol, Side::buy, 0.0, price, OrderKind::market, {}, 0.0, 0.0}, given);
    }
    for (const auto& [symbol, candle] : symbol_bars.of(bar)) {
        if (std::isfinite(candle.close)) marks[symbol] = candle.close;
    }
    return given;
}

std::vector<ChildOrder> Clearing::on_fill(const Order& fill) {
    std::vector<ChildOrder> given;
    if (const std::optional<Flow> flow = take_flow(*this, fill.symbol, fill.id, fill.kind)) {
        share_out(*this, *flow, fill, given);
    } else if (const std::uint64_t* owner = owner_of(*this, fill.symbol, fill.kind)) {
        fire_trigger(*this, *owner, fill, given);
    } else {
        share_among_holders(*this, fill, given);
    }
    return given;
}

void Clearing::on_reject(const Rejection& rejection) {
    const auto& [id, symbol, error, kind] = rejection;
    if (const std::optional<Flow> flow = take_flow(*this, symbol, id, kind)) {
        for (const Flow::Leg& leg : flow->legs) rejections.push_back({leg.row, {leg.id, symbol, error, kind}});
    } else if (const std::uint64_t* owner = owner_of(*this, symbol, kind)) {
        rejections.push_back({*owner, rejection});
    }
}

}  // namespace torvex
