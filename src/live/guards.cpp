#include <set>

#include "live/holdings.h"
#include "live/legs.h"
#include "live/live_wallet.h"

namespace torvex {
namespace {

// Whether the price would have to be another one to get there: 0.95 was meant as a share of it.
bool is_far(double level, double price) { return level < price / 10.0 || level > price * 10.0; }

}  // namespace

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
        return flow_->log.fail(
            id, symbol, kind,
            decode_error(fill("protective trigger must be positive, got {}", trigger)).error());
    }
    if (!std::isfinite(size.number))
        return flow_->log.refuse(id, symbol, kind, WalletError::non_finite_quantity);
    const Answer<InstrumentGrid> grid = prepare(symbol);
    if (!grid) return flow_->log.fail(id, symbol, kind, grid.error());

    // A share of the account would be another amount on each bar, and the order never rest.
    const double price = flow_->price_of(symbol) > 0.0 ? flow_->price_of(symbol) : trigger;
    if (!state().run && kind == OrderKind::stop && is_far(trigger, price)) {
        return flow_->log.fail(
            id, symbol, kind,
            decode_error(fill("a stop at {} guards nothing: {} is at {}", trigger, symbol.str(), price))
                .error());
    }
    if (size.is_share_of_account()) size = Size::units(units_of(size, symbol, price));
    const double units = grid->lots(std::fmin(units_of(size, symbol, price), std::fabs(flow_->own(symbol))));
    if (!wishes_.is_held_back(symbol) && grid->is_too_small(units, price)) {
        return flow_->log.fail(
            id, symbol, kind,
            decode_error("protective size rounds to nothing, or below the venue minimum").error());
    }

    std::optional<Guard>& guard = flow_->trader().guards[symbol].of(kind);
    const double held = flow_->own(symbol);
    const bool is_new = !guard || !is_near(guard->trigger, grid->on_tick(trigger)) || guard->size != size ||
                        !guard->is_for(held);
    if (is_new) guard = Guard{grid->on_tick(trigger), size, id};
    if (!wishes_.is_held_back(symbol)) guard->side = held > 0.0 ? Side::buy : Side::sell;
    const OrderId known = guard->id;
    if (!state().run) share_with_left(*flow_, symbol, kind, *guard);
    if (wishes_.is_held_back(symbol)) return known;  // it is placed for what the position is settled at
    if (!keep_guarded(*flow_, symbol)) return flow_->log.refuse(id, symbol, kind, WalletError::venue_failure);
    return known;
}

// A run that closes a position takes back its stops as well. But they have to stay for what could not be closed.
Refusable LiveWallet::cancel_protective(const Symbol& symbol) {
    if (wishes_.is_refused()) return {};
    if (wishes_.end_guards(symbol)) return std::unexpected(WalletError::venue_failure);
    if (state().run && (wishes_.is_settled_next(symbol) || wishes_.is_exceeded(symbol)))
        return std::unexpected(WalletError::venue_failure);
    flow_->trader().guards.erase(symbol);
    if (!state().run) {
        for (LiveHolding& left : state().user.holdings) {
            if (left.symbol == symbol) left.guards = {};
        }
    }
    if (withdraw_all(*flow_, symbol, [](const LiveOrder& order) { return order.is_leg(); })) return {};
    return std::unexpected(WalletError::venue_failure);
}

// --- what a run's children hold ---------------------------------------------------------------------------

// Who leaves is guarded until his order has traded, by what the others don't hold.
void LiveWallet::guard_holdings(std::span<GuardedHolding> children) {
    if (!state().run) return;
    std::vector<LiveHolding>& own = state().run->holdings;
    const std::vector<LiveHolding> before = own;
    const auto find = [](const auto& holdings, const auto& wanted) {
        return std::ranges::find_if(holdings, [&](const auto& holding) {
            return holding.owner == wanted.owner && holding.symbol == wanted.symbol &&
                   holding.units * wanted.units > 0.0;
        });
    };
    const auto order_of = [](const Guards& guards) {  // one for both
        const std::optional<Guard>& any = guards.stop ? guards.stop : guards.take_profit;
        return any ? std::optional(any->id) : std::nullopt;
    };
    std::vector<LiveHolding> now;
    for (GuardedHolding& child : children) {
        if (is_flat(child.units)) continue;
        const auto known = find(before, child);
        const bool is_known = known != before.end();
        LiveHolding holding{.owner = child.owner, .symbol = child.symbol, .units = child.units};
        for (const OrderKind kind : {OrderKind::stop, OrderKind::take_profit}) {
            const std::optional<double> level = child.levels.of(kind);
            if (!level) continue;
            if (!child.order && is_known) child.order = order_of(known->guards);
            if (!child.order) child.order = state().next_id.take();
            holding.guards.of(kind) = Guard{.trigger = *level, .id = *child.order};
        }
        now.push_back(std::move(holding));
    }
    if (wishes_.is_refused()) return;
    std::set<Symbol> symbols;
    for (LiveHolding holding : before) {
        symbols.insert(holding.symbol);
        if (holding.guards.is_empty() || find(now, holding) != now.end()) continue;
        holding.is_leaving = true;
        now.push_back(std::move(holding));
    }
    for (const LiveHolding& holding : now) symbols.insert(holding.symbol);
    for (const auto& [symbol, guards] : std::exchange(state().run->guards, {})) symbols.insert(symbol);
    own = std::move(now);
    drop_who_has_left(*flow_);
    // What nobody could read may have been sold by a stop already: the next bar guards what is left.
    for (const Symbol& symbol : symbols) {
        if (wishes_.is_held_back(symbol) || (flow_->is_read() && keep_guarded(*flow_, symbol))) continue;
        for (const GuardedHolding& child : children) {
            if (child.symbol == symbol && child.order) {
                (void)flow_->log.refuse(*child.order, symbol, OrderKind::stop, WalletError::venue_failure);
            }
        }
    }
}

}  // namespace torvex
