#include <set>

#include "live/legs.h"
#include "live/live_wallet.h"

namespace torvex {

// --- what is asked for ------------------------------------------------------------------------------------

Submission LiveWallet::set_stop(const Symbol& symbol, double trigger, Size size) {
    return set_guard(symbol, OrderKind::stop, trigger, size);
}
Submission LiveWallet::set_take_profit(const Symbol& symbol, double trigger, Size size) {
    return set_guard(symbol, OrderKind::take_profit, trigger, size);
}

Submission LiveWallet::set_guard(const Symbol& symbol, OrderKind kind, double trigger, Size size) {
    const OrderId id = state().next_id.take();
    if (wishes_.is_refused()) return id;
    if (!(trigger > 0.0) || !std::isfinite(trigger)) {
        return fail(id, symbol, kind,
                    decode_error(fill("protective trigger must be positive, got {}", trigger)).error());
    }
    if (!std::isfinite(size.number)) return refuse(id, symbol, kind, WalletError::non_finite_quantity);
    const Answer<InstrumentGrid> grid = prepare(symbol);
    if (!grid) return fail(id, symbol, kind, grid.error());

    // A share of the account would be another amount on each bar, and the order never rest.
    const double price = flow_->price_of(symbol) > 0.0 ? flow_->price_of(symbol) : trigger;
    if (size.is_share_of_account()) size = Size::units(units_of(size, symbol, price));
    const double units = grid->lots(std::fmin(units_of(size, symbol, price), std::fabs(flow_->own(symbol))));
    if (!wishes_.is_held_back(symbol) && grid->is_too_small(units, price)) {
        return fail(id, symbol, kind,
                    decode_error("protective size rounds to nothing, or below the venue minimum").error());
    }

    std::optional<Guard>& guard = state().guards[symbol].of(kind);
    const double held = flow_->own(symbol);
    const bool is_new = !guard || !is_near(guard->trigger, grid->on_tick(trigger)) || guard->size != size ||
                        !guard->is_for(held);
    if (is_new) guard = Guard{grid->on_tick(trigger), size, id};
    if (!wishes_.is_held_back(symbol)) guard->side = held > 0.0 ? Side::buy : Side::sell;
    const OrderId known = guard->id;
    if (!state().run) share_with_left_positions(symbol, kind, *guard);
    if (wishes_.is_held_back(symbol)) return known;  // it is placed for what the position is settled at
    if (!keep_guarded(*flow_, symbol)) return refuse(id, symbol, kind, WalletError::venue_failure);
    return known;
}

// A run that closes a position takes back its stops as well. But they have to stay for what could not be closed.
Refusable LiveWallet::cancel_protective(const Symbol& symbol) {
    if (wishes_.is_refused()) return {};
    if (Wish* wish = state().wishes.find(symbol)) {
        wish->ends_guards = state().next_id.take();
        return std::unexpected(WalletError::venue_failure);
    }
    if (state().run && (wishes_.is_settled_next(symbol) || wishes_.is_exceeded(symbol)))
        return std::unexpected(WalletError::venue_failure);
    state().guards.erase(symbol);
    if (!state().run) {
        for (OwnedPart& left : state().left) {
            if (left.symbol == symbol) left.guards = {};
        }
    }
    if (withdraw_all(*flow_, symbol, [](const LiveOrder& order) { return order.is_leg(); })) return {};
    return std::unexpected(WalletError::venue_failure);
}

// --- the parts of a run's children -------------------------------------------------------------------------

// Who leaves is guarded until his order has traded, by what the others don't hold.
void LiveWallet::guard_parts(std::span<GuardedPart> parts) {
    if (!state().run) return;
    std::vector<OwnedPart>& own = state().run->parts;
    const std::vector<OwnedPart> before = own;
    const auto find = [](const auto& parts, const auto& wanted) {
        return std::ranges::find_if(parts, [&](const auto& part) {
            return part.owner == wanted.owner && part.symbol == wanted.symbol &&
                   part.units * wanted.units > 0.0;
        });
    };
    const auto order_of = [](const Guards& guards) {  // one for both
        const std::optional<Guard>& any = guards.stop ? guards.stop : guards.take_profit;
        return any ? std::optional(any->id) : std::nullopt;
    };
    std::vector<OwnedPart> now;
    for (GuardedPart& part : parts) {
        if (is_flat(part.units)) continue;
        const auto known = find(before, part);
        const bool is_known = known != before.end();
        OwnedPart owned{.owner = part.owner, .symbol = part.symbol, .units = part.units};
        for (const OrderKind kind : {OrderKind::stop, OrderKind::take_profit}) {
            const std::optional<double> level = part.levels.of(kind);
            if (!level) continue;
            if (!part.order && is_known) part.order = order_of(known->guards);
            if (!part.order) part.order = state().next_id.take();
            owned.guards.of(kind) = Guard{.trigger = *level, .id = *part.order};
        }
        now.push_back(std::move(owned));
    }
    if (wishes_.is_refused()) return;
    std::set<Symbol> symbols;
    for (OwnedPart part : before) {
        symbols.insert(part.symbol);
        if (part.guards.is_empty() || find(now, part) != now.end()) continue;
        part.is_leaving = true;
        now.push_back(std::move(part));
    }
    for (const OwnedPart& part : now) symbols.insert(part.symbol);
    for (const auto& [symbol, guards] : std::exchange(state().guards, {})) symbols.insert(symbol);
    own = std::move(now);
    drop_left_parts();
    // What nobody could read may have been sold by a stop already: the next bar guards what is left.
    for (const Symbol& symbol : symbols) {
        if (wishes_.is_held_back(symbol) || (is_read_ && keep_guarded(*flow_, symbol))) continue;
        for (const GuardedPart& part : parts) {
            if (part.symbol == symbol && part.order) {
                (void)refuse(*part.order, symbol, OrderKind::stop, WalletError::venue_failure);
            }
        }
    }
}

// Those whose owners have left since: the others hold all that there is.
void LiveWallet::drop_left_parts() {
    if (!state().run) return;
    const std::vector<OwnedPart> all = state().run->parts;
    std::erase_if(state().run->parts, [&](const OwnedPart& leaving) {
        if (!leaving.is_leaving) return false;
        double left = flow_->own(leaving.symbol);
        for (const OwnedPart& part : all) {
            if (part.symbol == leaving.symbol && !part.is_leaving) left -= part.units;
        }
        return left * leaving.units <= 0.0 || !flow_->is_sellable(leaving.symbol, left);
    });
}

// Who waits for an order comes last among the parts, and has what it came to: more or less than was asked for.
void LiveWallet::size_last_part(const Symbol& symbol) {
    double rest = flow_->own(symbol);
    OwnedPart* last = nullptr;
    for (OwnedPart& part : state().run->parts) {
        if (part.symbol != symbol || part.is_leaving) continue;
        if (last) rest -= last->units;
        last = &part;
    }
    if (last && last->units * rest > 0.0) last->units = rest;
}

// --- what runs have left ----------------------------------------------------------------------------------

// By hand a stop is for all that there is. Units are taken from what is the user's first.
void LiveWallet::share_with_left_positions(const Symbol& symbol, OrderKind kind, const Guard& guard) {
    double units = std::fabs(guard.size.number) - std::fabs(flow_->own(symbol));
    for (const OwnedPart& left : state().left) {
        if (left.symbol == symbol) units += std::fabs(left.units);
    }
    for (OwnedPart& left : state().left) {
        if (left.symbol != symbol) continue;
        left.guards.of(kind) = guard;
        if (guard.size.kind == Size::Kind::units) {
            left.guards.of(kind)->size = Size::units(std::fmax(units, 0.0));
            units -= std::fabs(left.units);
        }
    }
}

}  // namespace torvex
