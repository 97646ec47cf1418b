#include "strategies/trade_rules.h"

#include "strategies/position.h"

namespace torvex {
namespace {

// Where a venue can't be reached, an order waits for longer than the next bar.
bool awaits_end(const Wallet& account, const Symbol& symbol, const Position& position) {
    if (is_flat(position.size)) return false;
    const double awaited = account.awaited(symbol).units;
    return position.size * awaited <= 0.0 && awaited != account.position(symbol).units;
}

// Whether little is left of a position that was to be closed.
bool is_remainder(const Wallet& account, const Symbol& symbol, const Position& position, double size) {
    if (!position.is_to_close()) return false;
    const double value = std::fabs(position.size) * account.price(symbol).value_or(0.0);
    return value < 0.5 * std::fabs(size) * account.equity();
}

}  // namespace

void protect(Wallet& account, const Symbol& symbol, const SideRules& rules) {
    const Size all = Size::position_fraction(1.0);
    if (const MaybeReal level = value_of(rules.stop)) account.set_stop(symbol, *level, all);
    if (const MaybeReal level = value_of(rules.target)) account.set_take_profit(symbol, *level, all);
}

void stay_out(Wallet& account, const Symbol& symbol, Side side) {
    const double held = account.position(symbol).units, awaited = account.awaited(symbol).units;
    if (!(toward(side, awaited) > 0.0) || toward(side, held) > 0.0) return;
    account.cancel_market(symbol);
    if (!is_flat(held)) account.close(symbol);
}

void stay_in(Wallet& account, const Symbol& symbol, Position& position) {
    position.is_left_over.reset();
    if (!position.is_ending || account.awaited(symbol).units == account.position(symbol).units) return;
    account.cancel_market(symbol);
    position.is_ending.reset();
}

bool TradeRules::resize(Position& position, bool fires) const {
    if (!fires && !position.is_due) return false;
    position.is_due.reset();
    const bool has_price = has_symbol && (has_bar || !(goes_with_prices || has_gone_with_prices));
    if (has_price && !lacks_bar(sizing.value())) return true;
    if (!is_flat(position.size)) position.is_due = true;
    return false;
}

bool TradeRules::guard(const Position& position) const {
    return std::ranges::any_of(
        kSides, [&](Side side) { return position.is_on(side) && (on(side).stop || on(side).target); });
}

std::size_t TradeRules::quiet_bars(const Position& position) const {
    std::size_t quiet = has_bar && !unheard && !position.is_due && !position.is_left_over ? kSlice : 0;
    for (const Side side : kSides) {
        quiet = (position.is_on(side) ? on(side).exit : on(side).enter).quiet_bars(quiet);
    }
    return quiet;
}

void TradeRules::trade(Wallet& account, const Symbol& symbol, Position& position, bool rebalances) {
    if (must_wait([this](Side side) { return say(on(side).exit); })) {
        if (rebalances && !is_flat(position.size)) position.is_due = true;
        return;
    }
    const MaybeReal size = sizing.value();
    if (!size) return;
    const std::optional<Said> late = std::exchange(unheard, {});
    const auto enters = [&](Side side) { return late ? late->enters(side) : say(on(side).enter); };
    const auto leaves = [&](Side side) { return late ? late->leaves(side) : say(on(side).exit); };
    const auto set = [&](Side side) { account.set(symbol, side, Size::value_fraction(*size)); };
    if (account.outbox() && !position.is_ending && awaits_end(account, symbol, position)) {
        position.is_ending = true;
    }

    for (const Side side : kSides) {
        if (!enters(side)) continue;
        if (position.is_on(side)) {
            if (is_remainder(account, symbol, position, *size)) set(side);  // it is no entry
            stay_in(account, symbol, position);
            continue;
        }
        set(side);
        const bool is_refused = !std::isfinite(*size);  // by every account
        if (is_refused && !is_flat(position.size)) continue;
        account.cancel_protective(symbol);
        return position.end();
    }
    for (const Side side : kSides) {
        if (!position.is_on(side)) {
            if (leaves(side)) stay_out(account, symbol, side);
            continue;
        }
        if (leaves(side) || position.is_to_close()) {
            position.disputed += enters(side);
            account.close(symbol);
            account.cancel_protective(symbol);
            return position.leave();
        }
        if (position.is_ending) return;
        if (rebalances) set(side);
        protect(account, symbol, on(side));
    }
}

}  // namespace torvex
