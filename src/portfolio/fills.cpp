#include <algorithm>
#include <ranges>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

using Legs = std::vector<Flow::Leg>;

bool is_price(double price) { return std::isfinite(price) && price > 0.0; }

// Each one's share of a whole, or nothing where the weights come to nothing.
std::vector<double> shares_of(std::ranges::input_range auto&& weights) {
    std::vector<double> shares;
    double whole = 0.0;
    for (const double weight : weights) whole += shares.emplace_back(std::fabs(weight));
    if (is_flat(whole)) return {};
    for (double& share : shares) share /= whole;
    return shares;
}

// What the children get of an order for which the account has traded so many units. Everyone gets what he asked for. What the
// account has traded beyond that, or short of it, falls to those who then hold the symbol: who wanted to be out of it is out.
Legs parts_of(const Clearing& clearing, const Flow& flow, double traded) {
    const auto held = [&](const Flow::Leg& leg) { return clearing.ledgers[leg.row].position(flow.symbol); };
    const auto target = [&](const Flow::Leg& leg) { return held(leg) + leg.delta; };
    std::vector<double> shares = shares_of(flow.legs | std::views::transform(target));
    if (shares.empty()) shares = shares_of(flow.legs | std::views::transform(&Flow::Leg::delta));
    if (shares.empty()) return {};

    Legs parts = flow.legs;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const double before = held(flow.legs[i]), wanted = target(flow.legs[i]);
        double& part = parts[i].delta;
        part = shares[i] * traded + (part - shares[i] * flow.delta);
        // Nobody is brought to a side on which he did not want to be.
        if (wanted > 0.0) part = std::fmax(part, -std::fmax(before, 0.0));
        if (wanted < 0.0) part = std::fmin(part, std::fmax(-before, 0.0));
    }
    return parts;
}

// What the children can trade with each other: as much as the side with the smaller demand wants.
Legs exchanged(const Flow& flow) {
    double bought = 0.0, sold = 0.0;
    for (const Flow::Leg& leg : flow.legs) {
        bought += std::fmax(leg.delta, 0.0);
        sold += std::fmax(-leg.delta, 0.0);
    }
    const double traded = std::fmin(bought, sold);
    Legs parts = flow.legs;
    for (Flow::Leg& part : parts)
        part.delta *= traded > 0.0 ? traded / (part.delta > 0.0 ? bought : sold) : 0.0;
    return parts;
}

double sum(const Legs& legs) {
    double units = 0.0;
    for (const Flow::Leg& leg : legs) units += leg.delta;
    return units;
}

// What everyone holds of a symbol.
Legs holdings(const Clearing& clearing, const Symbol& symbol) {
    Legs held;
    for (const Ledger& ledger : clearing.ledgers) held.push_back({held.size(), ledger.position(symbol), {}});
    return held;
}

// Closes all ledgers, because the account was closed by somebody else. What the children had asked for before is void.
Legs close_all(Clearing& clearing, const Order& fill) {
    Legs parts = holdings(clearing, fill.symbol);
    for (Flow::Leg& part : parts) part = {part.row, -part.delta, clearing.next_id.take()};
    clearing.crossed.erase(fill.symbol);
    const Flow* flow = clearing.waiting.find(fill.symbol);
    if (flow && flow->order < fill.id) clearing.waiting.erase(fill.symbol);
    return parts;
}

// Units that are nobody's go to those who hold the symbol on the account's side.
void share_among_holders(Clearing& clearing, const Symbol& symbol, double units, Legs& parts) {
    Legs held = holdings(clearing, symbol);
    for (const Flow::Leg& part : parts) held[part.row].delta += part.delta;
    const double whole = sum(held);
    const auto on_side = [&](const Flow::Leg& own) {
        return is_flat(whole) || own.delta * whole > 0.0 ? own.delta : 0.0;
    };
    const std::vector<double> shares = shares_of(held | std::views::transform(on_side));
    for (std::size_t row = 0; row < shares.size(); ++row) {
        if (shares[row] > 0.0) parts.push_back({row, shares[row] * units, clearing.next_id.take()});
    }
}

// Books one child's part.
void book(Clearing& clearing, std::uint64_t row, const Order& fill) {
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
std::vector<ChildOrder> give(Clearing& clearing, const Legs& parts, const Order& fill) {
    const auto paying = [&](const Flow::Leg& part) { return std::fmax(toward(fill.side, part.delta), 0.0); };
    double all_paying = 0.0;
    for (const Flow::Leg& part : parts) all_paying += paying(part);
    std::vector<ChildOrder> given;
    for (const Flow::Leg& part : parts) {
        if (is_flat(part.delta)) continue;
        Order own = fill;
        own.side = part.delta > 0.0 ? Side::buy : Side::sell;
        own.units = own.requested_units = std::fabs(part.delta);
        own.commission = all_paying > 0.0 ? fill.commission * paying(part) / all_paying : 0.0;
        own.id = part.id;
        book(clearing, part.row, own);
        given.push_back({part.row, std::move(own)});
    }
    return given;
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
        const Order exchange{symbol, Side::buy, 0.0, price, OrderKind::market, {}, 0.0, 0.0};
        for (ChildOrder& part : give(*this, exchanged(flow), exchange)) {
            given.push_back(std::move(part));
        }
    }
    for (const auto& [symbol, candle] : symbol_bars.of(bar)) {
        if (std::isfinite(candle.close)) marks[symbol] = candle.close;
        if (Flow* flow = waiting.find(symbol)) flow->stands = false;
    }
    return given;
}

std::vector<ChildOrder> Clearing::on_fill(const Order& fill) {
    const Symbol& symbol = fill.symbol;
    const double traded = fill.signed_units();
    Legs parts;
    if (const std::optional<Flow> flow = take_flow(*this, symbol, fill.id, fill.kind)) {
        parts = parts_of(*this, *flow, traded);
    } else if (const std::uint64_t* owner = owner_of(*this, symbol, fill.kind)) {
        // An order that filled short in the meantime can have left the child with less than its trigger was for.
        const double held = std::fmax(toward(fill.side, -ledgers[*owner].position(symbol)), 0.0);
        parts.push_back({*owner, toward(fill.side, std::fmin(fill.units, held)), next_id.take()});
    } else if (is_flat(sum(holdings(*this, symbol)) + traded)) {
        parts = close_all(*this, fill);
    }
    const double rest = traded - sum(parts);
    if (!is_flat(rest)) share_among_holders(*this, symbol, rest, parts);
    return give(*this, parts, fill);
}

void Clearing::on_reject(const Rejection& rejection) {
    const auto& [id, symbol, error, kind] = rejection;
    if (const std::optional<Flow> flow = take_flow(*this, symbol, id, kind)) {
        turn_down(*flow, error);
    } else if (const std::uint64_t* owner = owner_of(*this, symbol, kind)) {
        rejections.push_back({*owner, rejection});
    }
}

// Where the account refuses an order, the children still trade with each other as far as they can: an exit must not fail
// because a sibling can't pay for more.
void Clearing::turn_down(const Flow& flow, WalletError error) {
    const Legs parts = exchanged(flow);
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto& [row, delta, id] = flow.legs[i];
        if (is_flat(delta) || !is_flat(parts[i].delta - delta)) reject(row, id, flow.symbol, error);
    }
    const auto moves = [](const Flow::Leg& part) { return !is_flat(part.delta); };
    if (std::ranges::any_of(parts, moves)) crossed[flow.symbol] = {flow.symbol, parts};
}

}  // namespace torvex
