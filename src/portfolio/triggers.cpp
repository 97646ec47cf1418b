#include <algorithm>

#include "portfolio/clearing.h"
#include "wallet/paper/working_orders.h"

namespace torvex {
namespace {

// What a child will hold of a symbol once its orders are filled.
double expected(const Clearing& clearing, std::size_t row, const Symbol& symbol) {
    const Flow* flow = clearing.waiting.find(symbol);
    return clearing.position(row, symbol) + (flow && flow->stands ? flow->delta_of(row) : 0.0);
}

struct Trigger {
    std::size_t row;
    double price;
    double units;
    Size size = Size::position_fraction(1.0);
};

// The trigger of a kind that the price reaches first, among the children on the account's side. It is for all who have
// theirs at that price.
std::optional<Trigger> first_trigger(const Clearing& clearing, const Symbol& symbol, OrderKind kind) {
    const std::size_t rows = clearing.ledgers.size();
    double whole = clearing.unclaimed.position(symbol);
    for (std::size_t row = 0; row < rows; ++row) whole += expected(clearing, row, symbol);
    const bool is_fallen_to = (whole > 0.0) == (kind == OrderKind::stop);

    std::optional<Trigger> first;
    for (std::size_t row = 0; row < rows; ++row) {
        const std::optional<double> price = clearing.trigger_of(row, symbol, kind);
        const double own = price ? expected(clearing, row, symbol) : 0.0;
        if (!(own * whole > 0.0)) continue;
        if (first && *price == first->price) {
            first->units += own;
        } else if (!first || (is_fallen_to ? *price > first->price : *price < first->price)) {
            first = {row, *price, own};
        }
    }
    if (first && !is_flat(whole - first->units)) first->size = Size::units(first->units);
    return first;
}

// What all children hold and guard.
void put_guarded(const Clearing& clearing, std::vector<GuardedPart>& parts) {
    parts.clear();
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        for (const auto& [symbol, own] : clearing.triggers[row]) {
            const double held = clearing.position(row, symbol);
            if (!is_flat(held)) parts.push_back({symbol, row, held, own});
        }
    }
    std::ranges::sort(parts, {}, [](const GuardedPart& part) { return std::tie(part.symbol, part.owner); });
}

// Whether an order on the account is for the trigger of a part, too. The account decides about that.
bool rests(const Clearing& clearing, const GuardedPart& part, OrderKind kind) {
    const std::uint64_t* owner = clearing.owner_of(part.symbol, kind);
    return owner &&
           clearing.trigger_of(*owner, part.symbol, kind) == clearing.trigger_of(part.owner, part.symbol, kind);
}

}  // namespace

std::optional<double> Clearing::trigger_of(std::size_t row, const Symbol& symbol, OrderKind kind) const {
    const ExitLevels* own = triggers[row].find(symbol);
    return own ? own->of(kind) : std::nullopt;
}

const std::uint64_t* Clearing::owner_of(const Symbol& symbol, OrderKind kind) const {
    if (kind == OrderKind::stop) return stop_owners.find(symbol);
    return kind == OrderKind::take_profit ? take_profit_owners.find(symbol) : nullptr;
}

Submission Clearing::protect(std::size_t row, const Symbol& symbol, OrderKind kind, double price) {
    const OrderId id = next_id.take();
    if (!std::isfinite(price)) return reject(row, id, symbol, WalletError::non_finite_quantity);
    triggers[row][symbol].of(kind) = price;
    return id;
}

std::span<GuardedPart> Clearing::guard() {
    has_given_parts = true;
    put_guarded(*this, parts);
    return parts;
}

void Clearing::find_reached(const Snapshot& bar) {
    reached.clear();
    if (std::exchange(has_given_parts, false)) return;
    put_guarded(*this, reached);
    std::erase_if(reached, [&](const GuardedPart& part) {
        const Candle* candle = bar.bar_of(part.symbol);
        const auto fired = candle ? torvex::fired(part, *candle) : std::nullopt;
        return !fired || rests(*this, part, fired->kind);
    });
}

void Clearing::leave_reached() {
    for (const GuardedPart& part : reached) ask(part.owner, part.symbol, Side::buy, Size::units(0.0));
}

void Clearing::submit_triggers(Wallet& account) {
    guarded.clear();
    const auto add = [&](const auto& table) {
        for (const auto& entry : table) guarded.push_back(entry.first);
    };
    std::ranges::for_each(triggers, add);
    add(stop_owners);
    add(take_profit_owners);
    std::ranges::sort(guarded);
    guarded.erase(std::ranges::unique(guarded).begin(), guarded.end());

    for (const Symbol& symbol : guarded) {
        // The account has room for one of each kind.
        const std::optional<Trigger> stop = first_trigger(*this, symbol, OrderKind::stop),
                                     target = first_trigger(*this, symbol, OrderKind::take_profit);
        const bool is_left =
            (!stop && stop_owners.find(symbol)) || (!target && take_profit_owners.find(symbol));
        if (is_left && account.cancel_protective(symbol)) {
            stop_owners.erase(symbol);
            take_profit_owners.erase(symbol);
        }
        if (stop) {
            account.set_stop(symbol, stop->price, stop->size);
            stop_owners[symbol] = stop->row;
        }
        if (target) {
            account.set_take_profit(symbol, target->price, target->size);
            take_profit_owners[symbol] = target->row;
        }
    }
}

}  // namespace torvex
