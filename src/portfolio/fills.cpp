#include <algorithm>
#include <functional>
#include <set>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

using Moves = std::vector<Flow::Move>;

constexpr double kLot = 0.001;  // of a position: what an order of whole lots may miss of it

double sum(const Moves& moves, auto amount) {
    double whole = 0.0;
    for (const Flow::Move& move : moves) whole += amount(move);
    return whole;
}
double sum(const Moves& moves) { return sum(moves, std::mem_fn(&Flow::Move::delta)); }

Side side_of(double units) { return units < 0.0 ? Side::sell : Side::buy; }

// What a move trades on a side.
auto traded_on(Side side) {
    return [side](const Flow::Move& move) { return std::fmax(toward(side, move.delta), 0.0); };
}

// Shares units out among the moves by their weights.
void share_out(Moves& moves, double units, auto weight) {
    const double whole = sum(moves, weight);
    if (is_flat(whole)) return;
    for (Flow::Move& move : moves) move.delta += units * weight(move) / whole;
}

// Where the account itself has worked out what a share of it comes to, as a real one does, that is other units than by the
// last close. The target of each who asked changes as the account's did, and what that leaves falls to those who are to
// hold the symbol. That is also so with what is no more than a part of a lot: of children that hold against each other the
// account has next to nothing, and what is little to them is much of that.
void revalue(Moves& parts, const Clearing& clearing, const Symbol& symbol, double due) {
    const auto held = [&](const Flow::Move& part) { return clearing.ledgers[part.row].position(symbol); };
    const auto size = [&](const Flow::Move& part) { return std::fabs(held(part) + part.delta); };
    const double asked = sum(parts), target = clearing.position(symbol) + asked;
    if (is_flat(due - asked, due)) return;
    if (!is_flat(target) && std::fabs(due - asked) > kLot * sum(parts, size)) {
        for (Flow::Move& part : parts) part.delta += (held(part) + part.delta) * (due - asked) / target;
    }
    share_out(parts, due - sum(parts), size);
}

// What the children get of an order that the account has filled. Everyone gets what he asked for, at its value by
// then; and what the account could not carry is missing from those who wanted more of it, before those
// who leave a position: where one covers 10, another buys 5, and 8 were filled, all 8 are the first one's.
Moves parts_of(const Clearing& clearing, const Flow& flow, const Fill& fill) {
    const auto held = [&](std::uint64_t row) { return clearing.ledgers[row].position(flow.symbol); };
    // What the order came to at the open, before the account cut it. A gap can turn a purchase into a sale; where it was
    // the account's limit that did, it was for a purchase all the same.
    const bool is_cut =
        fill.units < fill.requested_units && !is_flat(flow.delta, clearing.position(flow.symbol));
    const Side side = is_cut ? side_of(flow.delta) : fill.side;
    const double due = toward(side, std::fmax(fill.requested_units, fill.units));
    Moves parts = flow.moves;
    revalue(parts, clearing, flow.symbol, due);
    if (const double missing = fill.signed_units() - due; missing != 0.0) {
        const auto growth = [&](const Flow::Move& part) {
            const double before = toward(side, held(part.row)), after = before + toward(side, part.delta);
            return std::fmax(after - std::fmax(before, 0.0), 0.0);
        };
        const double not_grown = std::copysign(std::fmin(std::fabs(missing), sum(parts, growth)), missing);
        share_out(parts, not_grown, growth);
        // Those who leave go without the rest only as far as the account's position was to become smaller. Where they would
        // have made it larger, siblings have outgrown the account: it falls to them, with what else remains of the fill.
        const double rest = missing - not_grown, before = clearing.position(flow.symbol),
                     target = before + sum(parts), now = before + fill.signed_units();
        share_out(parts, rest * target >= 0.0 ? rest : now * target < 0.0 ? now : 0.0, traded_on(side));
    }
    // Nobody is brought to a side on which he did not want to be.
    for (std::size_t i = 0; i < parts.size(); ++i) {
        double& part = parts[i].delta;
        const double before = held(parts[i].row), wanted = before + flow.moves[i].delta;
        if (wanted > 0.0) part = std::fmax(part, -std::fmax(before, 0.0));
        if (wanted < 0.0) part = std::fmin(part, std::fmax(-before, 0.0));
    }
    return parts;
}

// An order that the account has cut is filled, but not for everyone.
void tell_who_got_nothing(Clearing& clearing, const Flow& flow, const Moves& parts) {
    for (const auto& [row, asked, id, request] : flow.moves) {
        const auto has_traded = [&](const Flow::Move& part) { return part.row == row && !is_flat(part.delta); };
        if (!is_flat(asked) && std::ranges::none_of(parts, has_traded))
            clearing.reject(row, id, flow.symbol, WalletError::exposure_limit);
    }
}

// Those who wanted to be out by an order, or on the other side.
Moves leavers(const Clearing& clearing, const Flow& flow) {
    Moves leavers = flow.moves;
    std::erase_if(leavers, [&](const Flow::Move& move) {
        const double held = clearing.ledgers[move.row].position(flow.symbol);
        const double target = held + move.delta;
        return is_flat(held) || (held * target > 0.0 && !is_flat(target, held));
    });
    return leavers;
}

// What the children can trade with each other: as much as the side with the smaller demand wants.
Moves exchanged(const Flow& flow) {
    const double bought = sum(flow.moves, traded_on(Side::buy)), sold = sum(flow.moves, traded_on(Side::sell));
    const double traded = std::fmin(bought, sold);
    Moves parts = flow.moves;
    for (Flow::Move& part : parts)
        part.delta *= traded > 0.0 ? traded / (part.delta > 0.0 ? bought : sold) : 0.0;
    return parts;
}

// What everyone holds of a symbol.
Moves holdings(const Clearing& clearing, const Symbol& symbol) {
    Moves held;
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row)
        held.push_back({row, clearing.position(row, symbol), {}});
    return held;
}

// Closes all ledgers, because the account was closed by somebody else. What the children had asked for before
// is void.
Moves close_all(Clearing& clearing, const Fill& fill) {
    clearing.crossed.erase(fill.symbol);
    Moves parts = holdings(clearing, fill.symbol);
    for (Flow::Move& part : parts) part = {part.row, -part.delta, clearing.next_id.take()};
    const Flow* flow = clearing.waiting.find(fill.symbol);
    if (flow && flow->order < fill.id) clearing.waiting.erase(fill.symbol);
    return parts;
}

// Gives units to those who hold the symbol on the account's side.
void share_among_holders(Clearing& clearing, const Symbol& symbol, double units, Moves& parts) {
    Moves held = holdings(clearing, symbol);
    for (const Flow::Move& part : parts) held[part.row].delta += part.delta;
    const double whole = sum(held);
    const auto weight = [&](const Flow::Move& own) {
        return is_flat(whole) || own.delta * whole > 0.0 ? std::fabs(own.delta) : 0.0;
    };
    const double weights = sum(held, weight);
    if (is_flat(weights)) return;
    for (const Flow::Move& own : held) {
        if (weight(own) > 0.0)
            parts.push_back({own.row, units * weight(own) / weights, clearing.next_id.take()});
    }
}

// Shares out what a fill leaves once those who asked have their parts. What is nobody's is given up first, and what
// no child can take is nobody's.
void share_rest(Clearing& clearing, const Fill& fill, Moves& parts) {
    const double unclaimed = clearing.unclaimed.position(fill.symbol), rest = fill.signed_units() - sum(parts);
    const double given_up = unclaimed * rest < 0.0 ? std::fmin(std::fabs(unclaimed), std::fabs(rest)) : 0.0;
    const double shared = rest - std::copysign(given_up, rest);
    if (!is_flat(shared)) share_among_holders(clearing, fill.symbol, shared, parts);
    const double left = fill.signed_units() - sum(parts);
    if (!is_flat(left, fill.units)) return parts.push_back({kNobody, left, {}});
    // What is too little to count would add up over the fills, until the children hold something else than the account.
    const auto size = [](const Flow::Move& part) { return std::fabs(part.delta); };
    if (!parts.empty()) std::ranges::max_element(parts, {}, size)->delta += left;
}

// What children trade with each other, and the account not at all.
Fill exchange_at(const Symbol& symbol, double price) {
    return {symbol, Side::buy, 0.0, price, OrderKind::market, {}, 0.0, 0.0};
}

// A position has turned round. What the other side would have set off at the price already was not meant for it.
void keep_for_new_side(ExitLevels& levels, bool is_long, double price) {
    auto& [stop, take_profit] = levels;
    if (stop && (is_long ? price <= *stop : price >= *stop)) stop.reset();
    if (take_profit && (is_long ? price >= *take_profit : price <= *take_profit)) take_profit.reset();
}

// Books one child's part.
void book(Clearing& clearing, std::uint64_t row, const Fill& fill) {
    Ledger& ledger = clearing.ledgers[row];
    const double before = ledger.position(fill.symbol);
    ledger.apply(fill);
    const double after = ledger.position(fill.symbol);
    if (Flow* flow = clearing.waiting.find(fill.symbol)) flow->trade_beside(row, after - before);
    if (after == 0.0) {
        clearing.triggers[row].erase(fill.symbol);
    } else if (ExitLevels* own = clearing.triggers[row].find(fill.symbol); own && before * after < 0.0) {
        keep_for_new_side(*own, after > 0.0, clearing.marks(fill.symbol));
    }
}

// Gives the children their parts of a fill. Those who trade the way that the account did pay its commission.
std::vector<FillShare> give(Clearing& clearing, const Moves& parts, const Fill& fill) {
    const auto paying = traded_on(fill.side);
    const double all_paying = sum(parts, paying);
    std::vector<FillShare> given;
    for (const Flow::Move& part : parts) {
        if (is_flat(part.delta)) continue;
        Fill own = fill;
        own.side = side_of(part.delta);
        own.units = own.requested_units = std::fabs(part.delta);
        own.commission = all_paying > 0.0 ? fill.commission * paying(part) / all_paying : 0.0;
        own.id = part.id;
        if (part.row == kNobody) {
            clearing.unclaimed.apply(own);
            continue;
        }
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

// The part of a position that an order closes.
GuardedPart* part_of(std::vector<GuardedPart>& parts, OrderId id) {
    const auto part = std::ranges::find(parts, std::optional(id), &GuardedPart::order);
    return part == parts.end() ? nullptr : &*part;
}

// What the owner of a part gets of a fill. Venues trade whole lots: once all of the order has filled, he is out, and what
// is left of a lot falls to his siblings.
double closed(GuardedPart& part, double held, const Fill& fill) {
    const double most = std::fmax(toward(fill.side, -held), 0.0);
    const bool is_out = std::fabs(part.units) <= fill.requested_units + kFlat;
    part.units += fill.signed_units();
    return toward(fill.side, is_out ? most : std::fmin(fill.units, most));
}

// Whether the price is beyond a trigger of a child, so that the account closes its part at once.
bool is_reached(const Clearing& clearing, std::size_t row, const Symbol& symbol) {
    const ExitLevels* levels = clearing.triggers[row].find(symbol);
    if (!levels) return false;
    const double way = clearing.ledgers[row].position(symbol) < 0.0 ? -1.0 : 1.0,
                 price = clearing.marks(symbol);
    return (levels->stop && way * (price - *levels->stop) <= 0.0) ||
           (levels->take_profit && way * (price - *levels->take_profit) >= 0.0);
}

// A fill that has closed all that one of the children had. Nobody remembers whose order it was: a process has died
// since. Nothing, where it can have been several.
Moves close_one(Clearing& clearing, const Fill& fill) {
    Moves closed;
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        const double own = clearing.position(row, fill.symbol), held = toward(fill.side, -own);
        if (std::fabs(held - fill.units) <= kLot * held) closed.push_back({row, -own, clearing.next_id.take()});
    }
    return closed.size() == 1 ? closed : Moves();
}

// Where it has closed something else, the price has reached the triggers one after another.
Moves reached_by(Clearing& clearing, const Fill& fill) {
    std::vector<std::pair<double, Flow::Move>> reached;
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        const ExitLevels* levels = clearing.triggers[row].find(fill.symbol);
        const double held = toward(fill.side, -clearing.position(row, fill.symbol));
        if (!levels || !levels->of(fill.kind) || !(held > 0.0)) continue;
        const bool is_fallen_to = (fill.side == Side::sell) == (fill.kind == OrderKind::stop);
        const double level = *levels->of(fill.kind);
        reached.push_back({is_fallen_to ? -level : level, {row, held, {}}});
    }
    std::ranges::stable_sort(reached, {}, &std::pair<double, Flow::Move>::first);
    Moves parts;
    double rest = fill.units;
    for (auto& [level, part] : reached) {
        const double units = std::fmin(part.delta, rest);
        rest -= units;
        if (!is_flat(units)) parts.push_back({part.row, toward(fill.side, units), clearing.next_id.take()});
    }
    return parts;
}

}  // namespace

double Clearing::position(std::size_t row, const Symbol& symbol) const {
    const Flow* exchange = crossed.find(symbol);
    return ledgers[row].position(symbol) + (exchange ? exchange->delta_of(row) : 0.0);
}

double Clearing::position(const Symbol& symbol) const {
    double units = unclaimed.position(symbol);
    for (std::size_t row = 0; row < ledgers.size(); ++row) units += position(row, symbol);
    return units;
}

const Flow* Clearing::standing(const Symbol& symbol) const {
    if (const Flow* exchange = crossed.find(symbol)) return exchange;
    const Flow* flow = waiting.find(symbol);
    return flow && flow->stands ? flow : nullptr;
}

std::vector<FillShare> Clearing::update(const Snapshot& bar) {
    has_begun = true;
    cut_exits.clear();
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
        for (FillShare& part : give(*this, exchanged(flow), exchange_at(symbol, open))) {
            given.push_back(std::move(part));
        }
    }
    for (const auto& [symbol, candle] : symbol_bars.of(bar)) {
        if (std::isfinite(candle.close)) marks[symbol] = candle.close;
        if (Flow* flow = waiting.find(symbol)) flow->stands = false;
    }
    return given;
}

// As if each were alone. What the account is spared, because some hold against others, is shared by all.
void Clearing::on_charges(const HoldingCharges& charges) {
    const auto share_out = [&](auto part_of, auto cost_of, double whole_cost) {
        double parts = part_of(unclaimed), spared = cost_of(unclaimed) - whole_cost;
        for (const Ledger& ledger : ledgers) parts += part_of(ledger), spared += cost_of(ledger);
        if (is_flat(parts)) return;
        const auto pay = [&](Ledger& ledger) {
            ledger.cash -= cost_of(ledger) - spared * part_of(ledger) / parts;
        };
        pay(unclaimed);
        std::ranges::for_each(ledgers, pay);
    };
    for (const HoldingCharges::Rate& rate : charges.rates) {
        const Symbol& symbol = rate.symbol;
        double whole = unclaimed.position(symbol);
        for (const Ledger& ledger : ledgers) whole += ledger.position(symbol);
        share_out([&](const Ledger& ledger) { return std::fabs(ledger.position(symbol)); },
                  [&](const Ledger& ledger) { return rate.of(ledger.position(symbol)); }, rate.of(whole));
    }
    if (charges.interest == 0.0) return;
    const auto borrowed = [](const Ledger& ledger) { return std::fmax(-ledger.cash, 0.0); };
    share_out(
        borrowed, [](const Ledger&) { return 0.0; }, charges.interest);
}

std::vector<Units> Clearing::strays() const {
    std::vector<Units> strays;
    for (const auto& [symbol, units] : unclaimed.held()) {
        const double* told = told_to_hold.find(symbol);
        const double stray = units - (told ? *told : 0.0);
        if (stray * units > 0.0 && !is_flat(stray, units)) strays.push_back({symbol, stray});
    }
    return strays;
}

std::vector<FillShare> Clearing::claim_strays() {
    std::vector<FillShare> given;
    for (const auto& [symbol, units] : strays()) {
        Moves parts;
        for (std::size_t row = 0; row < ledgers.size(); ++row) {
            const Request* request = requests[row].find(symbol);
            const double held = ledgers[row].position(symbol);
            const double asked = request                          ? request->target - held
                                 : is_reached(*this, row, symbol) ? -held
                                                                  : 0.0;
            if (asked * units > 0.0) parts.push_back({row, asked, request ? request->id : next_id.take()});
        }
        const double whole = sum(parts);
        if (parts.empty()) continue;
        for (Flow::Move& part : parts) part.delta *= units / whole;
        parts.push_back({kNobody, -sum(parts), {}});
        const Fill exchange = exchange_at(symbol, marks(symbol));
        std::ranges::copy(give(*this, parts, exchange), std::back_inserter(given));
    }
    return given;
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
        Moves parts = close_all(*this, exchange);
        share_rest(*this, exchange, parts);
        std::ranges::copy(give(*this, parts, exchange), std::back_inserter(given));
    }
    return given;
}

std::vector<FillShare> Clearing::on_fill(const Fill& fill) {
    const Symbol& symbol = fill.symbol;
    Moves parts;
    const std::optional<Flow> flow = take_flow(*this, symbol, fill.id, fill.kind);
    if (flow) {
        parts = parts_of(*this, *flow, fill);
    } else if (const GuardedPart* part = part_of(this->parts, fill.id)) {
        parts.push_back({part->owner, fill.signed_units(), next_id.take()});
    } else if (GuardedPart* part = part_of(resting, fill.id)) {
        parts.push_back({part->owner, closed(*part, position(part->owner, symbol), fill), next_id.take()});
    } else if (is_protective(fill.kind)) {
        parts = close_one(*this, fill);
        if (parts.empty()) parts = reached_by(*this, fill);
    } else if (is_flat(position(symbol) + fill.signed_units(), fill.units)) {
        parts = close_all(*this, fill);
    } else if (!has_begun && fill.kind == OrderKind::market) {
        parts = close_one(*this, fill);
        if (parts.empty())
            parts.push_back({kNobody, fill.signed_units(), {}});  // until somebody asks for it again
    }
    share_rest(*this, fill, parts);
    if (flow && fill.units < fill.requested_units) {
        tell_who_got_nothing(*this, *flow, parts);
        cut_exits.push_back({symbol, leavers(*this, *flow), 0.0, flow->order});
    }
    return give(*this, parts, fill);
}

bool Clearing::on_reject(const Rejection& rejection) {
    const auto& [id, symbol, error, kind] = rejection;
    if (const std::optional<Flow> flow = take_flow(*this, symbol, id, kind)) {
        turn_down(*flow, error);
    } else if (const GuardedPart* part = part_of(resting, id)) {
        rejections.push_back({part->owner, rejection});
    } else if (const auto cut = std::ranges::find(cut_exits, std::optional(id), &Flow::order);
               cut != cut_exits.end()) {
        for (const Flow::Move& move : cut->moves) {
            const bool is_still_in = ledgers[move.row].position(symbol) * move.delta < 0.0;
            if (is_still_in) reject(move.row, move.id, symbol, error);
        }
    } else {
        return false;
    }
    return true;
}

// Where the account refuses an order, it has filled nothing of it. The children still trade with each other as far as
// they can: an exit must not fail because a sibling can't pay for more, or holds too much on the other side. But where there was
// no price, there was none for them either.
void Clearing::turn_down(const Flow& flow, WalletError error) {
    if (error == WalletError::price_outside_candle || error == WalletError::non_positive_price) {
        for (const Flow::Move& move : flow.moves) {
            if (!is_flat(move.delta)) reject(move.row, move.id, flow.symbol, error);
        }
        return;
    }
    Fill nothing = exchange_at(flow.symbol, 0.0);
    nothing.requested_units = std::fabs(flow.delta);
    Moves parts = parts_of(*this, flow, nothing);
    if (const double rest = -sum(parts); !is_flat(rest)) share_among_holders(*this, flow.symbol, rest, parts);
    for (std::size_t i = 0; i < flow.moves.size(); ++i) {
        const auto& [row, delta, id, request] = flow.moves[i];
        parts[i].request.reset();
        if (is_flat(delta) || !is_flat(parts[i].delta - delta)) reject(row, id, flow.symbol, error);
    }
    const auto trades = [](const Flow::Move& part) { return !is_flat(part.delta); };
    if (std::ranges::any_of(parts, trades)) crossed[flow.symbol] = {flow.symbol, parts};
}

}  // namespace torvex
