#include <algorithm>
#include <set>

#include "live/live_wallet.h"

namespace torvex {
namespace {

bool is_near(double left, double right) {
    return std::fabs(left - right) <= kFlat * std::fmax(1.0, std::fabs(left));
}

// Whether a resting order does what another would.
bool serves(const LiveOrder& resting, const LiveOrder& wanted, const InstrumentGrid& grid) {
    return resting.kind == wanted.kind && resting.side == wanted.side && is_near(resting.price, wanted.price) &&
           resting.take_profit.has_value() == wanted.take_profit.has_value() &&
           is_near(resting.take_profit.value_or(0.0), wanted.take_profit.value_or(0.0)) &&
           is_near(grid.lots(resting.left()), grid.lots(wanted.units));
}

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
    if (!(trigger > 0.0) || !std::isfinite(trigger)) {
        return fail(id, symbol, kind,
                    decode_error(fill("protective trigger must be positive, got {}", trigger)).error());
    }
    if (!std::isfinite(size.number)) return refuse(id, symbol, kind, WalletError::non_finite_quantity);
    const Answer<InstrumentGrid> grid = prepare(symbol);
    if (!grid) return fail(id, symbol, kind, grid.error());

    // A share of the account would be another amount on each bar, and the order never rest.
    const double price = price_of(symbol) > 0.0 ? price_of(symbol) : trigger;
    if (size.is_share_of_account()) size = Size::units(units_of(size, symbol, price));
    const double units = grid->lots(std::fmin(units_of(size, symbol, price), std::fabs(own(symbol))));
    if (!is_held_back(symbol) && grid->is_too_small(units, price)) {
        return fail(id, symbol, kind,
                    decode_error("protective size rounds to nothing, or below the venue minimum").error());
    }

    std::optional<Guard>& guard = state().guards[symbol].of(kind);
    const bool is_new = !guard || !is_near(guard->trigger, grid->on_tick(trigger)) || guard->size != size;
    if (is_new) guard = Guard{grid->on_tick(trigger), size, id};
    const OrderId known = guard->id;
    if (is_held_back(symbol)) return known;  // it is placed for what the position is settled at
    if (state().run && is_reached(*guard, kind, symbol)) return spring(symbol, kind);
    if (const Answer<void> kept = keep_guarded(symbol); !kept) return fail(id, symbol, kind, kept.error());
    return known;
}

// A run that closes a position takes back its stops as well. But they have to stay for what could not be closed.
Refusable LiveWallet::cancel_protective(const Symbol& symbol) {
    if (Wish* wish = state().wishes.find(symbol)) {
        wish->ends_guards = state().next_id.take();
        return std::unexpected(WalletError::venue_failure);
    }
    if (state().run && (is_settled_next(symbol) || exceeds_target(symbol)))
        return std::unexpected(WalletError::venue_failure);
    state().guards.erase(symbol);
    if (withdraw_all(symbol, [](const LiveOrder& order) { return order.is_leg(); })) return {};
    return std::unexpected(WalletError::venue_failure);
}

// --- what the account trades itself -----------------------------------------------------------------------

// Whether the last price is where the position is to be left. No order can rest there.
bool LiveWallet::is_reached(const Guard& guard, OrderKind kind, const Symbol& symbol) const {
    const double position = own(symbol);
    const std::optional<double> price = this->price(symbol);
    if (!price || is_flat(position)) return false;
    const bool is_below = (position > 0.0) == (kind == OrderKind::stop);
    return is_below ? *price <= guard.trigger : *price >= guard.trigger;
}

Submission LiveWallet::spring(const Symbol& symbol, OrderKind kind) {
    std::optional<Guard>& guard = state().guards[symbol].of(kind);
    const Guard sprung = *guard;
    const double position = own(symbol),
                 units = std::fmin(units_of(sprung.size, symbol, price_of(symbol)), std::fabs(position));
    const double target = position - std::copysign(units, position);
    if (const Answer<void> sold = trade({sprung.id, kind, symbol, target, target}); !sold)
        return fail(sprung.id, symbol, kind, sold.error());
    if (Guards* left = state().guards.find(symbol)) left->of(kind).reset();
    return sprung.id;
}

void LiveWallet::spring_reached(const Symbol& symbol) {
    for (const OrderKind kind : {OrderKind::stop, OrderKind::take_profit}) {
        Guards* guards = state().guards.find(symbol);
        if (guards && guards->of(kind) && is_reached(*guards->of(kind), kind, symbol))
            (void)spring(symbol, kind);
    }
}

// --- what rests at the venue ------------------------------------------------------------------------------

std::vector<LiveOrder> LiveWallet::wanted_orders(const Symbol& symbol, const InstrumentGrid& grid) const {
    const Guards* guards = state().guards.find(symbol);
    const double position = own(symbol);
    if (!guards || is_flat(position)) return {};
    double free = std::fabs(position);
    if (traits_.is_spot) {
        free = std::clamp(flow_->held(symbol), 0.0, free);  // coins can leave an account without a trade
        for (const LiveOrder& order : state().orders) {
            const bool sells =
                order.symbol == symbol && order.kind == OrderKind::limit && order.side == Side::sell;
            if (sells && is_own(order)) free -= order.left();
        }
    }
    const auto order_for = [&](const std::optional<Guard>& guard, OrderKind kind) -> std::optional<LiveOrder> {
        if (!guard) return std::nullopt;
        const double units = grid.lots(std::fmin(units_of(guard->size, symbol, price_of(symbol)), free));
        if (grid.is_too_small(units, guard->trigger)) return std::nullopt;
        return LiveOrder{.symbol = symbol,
                         .side = position > 0.0 ? Side::sell : Side::buy,
                         .kind = kind,
                         .units = units,
                         .asked = units,
                         .price = guard->trigger,
                         .reduces = true,
                         .is_of_run = state().run.has_value(),
                         .id = guard->id};
    };
    std::optional<LiveOrder> stop = order_for(guards->stop, OrderKind::stop),
                             target = order_for(guards->take_profit, OrderKind::take_profit);
    if (stop && target && traits_.links_legs && is_near(stop->units, target->units)) {
        stop->take_profit = target->price;
        stop->take_profit_id = target->id;
        target.reset();
    }
    // Both can't hold the same coins: the stop rests, and the profit is taken when it is there.
    if (stop && target && traits_.is_spot) target.reset();
    std::vector<LiveOrder> wanted;
    if (stop) wanted.push_back(*stop);
    if (target) wanted.push_back(*target);
    return wanted;
}

// Has just those orders rest that the position and the wishes ask for. Most of the time they do.
Answer<void> LiveWallet::keep_guarded(const Symbol& symbol) {
    const auto is_resting_leg = [&](const LiveOrder& order) {
        return order.symbol == symbol && is_own(order) && order.is_leg() && !order.is_over;
    };
    state().guards.erase_if(symbol, [](const Guards& guards) { return !guards.stop && !guards.take_profit; });
    if (!state().guards.find(symbol) && std::ranges::none_of(state().orders, is_resting_leg)) return {};
    if (!flow_->settle(symbol)) return {};  // the position isn't known: the next bar tries again
    if (is_flat(own(symbol))) state().guards.erase(symbol);  // or they would guard the next position
    const Answer<InstrumentGrid> grid = venue().grid(symbol);
    if (!grid) return std::unexpected(grid.error());

    std::vector<LiveOrder> wanted;
    for (double position = std::nan("");
         position != own(symbol);) {  // it changes where a stop trades meanwhile
        position = own(symbol);
        wanted = wanted_orders(symbol, *grid);
        std::set<std::string> serving;
        std::erase_if(wanted, [&](const LiveOrder& order) {
            const auto resting = std::ranges::find_if(state().orders, [&](const LiveOrder& resting) {
                return is_resting_leg(resting) && !serving.contains(resting.client_id) &&
                       serves(resting, order, *grid);
            });
            return resting != state().orders.end() && serving.insert(resting->client_id).second;
        });
        if (!withdraw_all(symbol, [&](const LiveOrder& order) {
                return order.is_leg() && !serving.contains(order.client_id);
            })) {
            return {};  // logged; what is left stays tracked
        }
    }
    for (LiveOrder& order : wanted) {
        if (Answer<void> placed = flow_->place(std::move(order)); !placed) return placed;
    }
    return {};
}

void LiveWallet::keep_all_guarded() {
    std::set<Symbol> symbols;
    for (const auto& [symbol, guards] : state().guards) symbols.insert(symbol);
    for (const LiveOrder& order : state().orders) {
        if (order.is_leg() && is_own(order)) symbols.insert(order.symbol);
    }
    for (const Symbol& symbol : symbols) {
        if (const Answer<void> kept = keep_guarded(symbol); !kept) flow_->log.add(kept.error());
    }
}

bool LiveWallet::withdraw_all(const Symbol& symbol, const std::function<bool(const LiveOrder&)>& is_to_go) {
    std::vector<std::string> ids;
    for (const LiveOrder& order : state().orders) {
        if (order.symbol == symbol && is_own(order) && !order.is_over && is_to_go(order)) {
            ids.push_back(order.client_id);
        }
    }
    return std::ranges::all_of(ids, [&](const std::string& id) { return flow_->withdraw(id); });
}

}  // namespace torvex
