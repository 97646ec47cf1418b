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

// The order that trades at once in place of a leg, where a price is beyond one of its triggers.
std::optional<LiveOrder> sprung_at(const LiveOrder& leg, double price) {
    const auto is_beyond = [&](double trigger, OrderKind kind) {
        return (leg.side == Side::sell) == (kind == OrderKind::stop) ? price <= trigger : price >= trigger;
    };
    LiveOrder order = leg;
    order.price = 0.0;
    order.take_profit.reset();
    if (is_beyond(leg.price, leg.kind)) return order;
    if (!leg.take_profit || !is_beyond(*leg.take_profit, OrderKind::take_profit)) return std::nullopt;
    order.kind = OrderKind::take_profit;
    order.id = leg.take_profit_id;
    return order;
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
    const double held = own(symbol);
    const bool is_new = !guard || !is_near(guard->trigger, grid->on_tick(trigger)) || guard->size != size ||
                        !guard->is_for(held);
    if (is_new) guard = Guard{grid->on_tick(trigger), size, id};
    if (!is_held_back(symbol)) guard->side = held > 0.0 ? Side::buy : Side::sell;
    const OrderId known = guard->id;
    if (!state().run) share_with_left_positions(symbol, kind, *guard);
    if (is_held_back(symbol)) return known;  // it is placed for what the position is settled at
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
    if (!state().run) {
        for (LeftPosition& left : state().left) {
            if (left.symbol == symbol) left.guards = {};
        }
    }
    if (withdraw_all(symbol, [](const LiveOrder& order) { return order.is_leg(); })) return {};
    return std::unexpected(WalletError::venue_failure);
}

// --- what runs have left ----------------------------------------------------------------------------------

// By hand a stop is for all that there is. Units are taken from what is the user's first.
void LiveWallet::share_with_left_positions(const Symbol& symbol, OrderKind kind, const Guard& guard) {
    double units = std::fabs(guard.size.number) - std::fabs(own(symbol));
    for (const LeftPosition& left : state().left) {
        if (left.symbol == symbol) units += std::fabs(left.units);
    }
    for (LeftPosition& left : state().left) {
        if (left.symbol != symbol) continue;
        left.guards.of(kind) = guard;
        if (guard.size.kind == Size::Kind::units) {
            left.guards.of(kind)->size = Size::units(std::fmax(units, 0.0));
            units -= std::fabs(left.units);
        }
    }
}

// Whoever has made the position smaller has sold his own units first.
void LiveWallet::fit_left_positions(const Symbol& symbol) {
    double rest = own(symbol);
    std::erase_if(state().left, [&](LeftPosition& left) {
        if (left.symbol != symbol) return false;
        left.units = left.units > 0.0 ? std::clamp(rest, 0.0, left.units) : std::clamp(rest, left.units, 0.0);
        rest -= left.units;
        return is_flat(left.units);
    });
}

// --- what rests at the venue ------------------------------------------------------------------------------

LiveWallet::Legs LiveWallet::wanted_legs(const Symbol& symbol, const InstrumentGrid& grid) const {
    double free = own(symbol);
    if (traits_.is_spot) {
        free = std::clamp(flow_->held(symbol), 0.0, free);  // coins can leave an account without a trade
        for (const LiveOrder& order : state().orders) {
            const bool sells =
                order.symbol == symbol && order.kind == OrderKind::limit && order.side == Side::sell;
            if (sells && is_own(order)) free = std::fmax(free - order.left(), 0.0);
        }
    }
    Legs legs;
    if (!state().run) {
        for (LeftPosition left : state().left) {
            if (left.symbol != symbol) continue;
            left.units = std::copysign(std::fmin(std::fabs(left.units), std::fabs(free)), free);
            free -= left.units;
            add_legs(legs, left, grid);
        }
    }
    if (const Guards* guards = state().guards.find(symbol)) add_legs(legs, {{}, symbol, free, *guards}, grid);
    return legs;
}

void LiveWallet::add_legs(Legs& legs, const LeftPosition& position, const InstrumentGrid& grid) const {
    const auto& [mark, symbol, held, guards] = position;
    const auto leg_for = [&](const std::optional<Guard>& guard, OrderKind kind) -> std::optional<LiveOrder> {
        if (!guard) return std::nullopt;
        const double asked = torvex::units_of(guard->size, guard->trigger,
                                              {.funds = 0, .equity = 0, .position = held}),
                     units = grid.lots(std::fmin(asked, std::fabs(held)));
        if (grid.is_too_small(units, guard->trigger)) return std::nullopt;
        return LiveOrder{.symbol = symbol,
                         .side = held > 0.0 ? Side::sell : Side::buy,
                         .kind = kind,
                         .units = units,
                         .asked = units,
                         .price = guard->trigger,
                         .reduces = true,
                         .is_of_run = state().run.has_value(),
                         .id = guard->id,
                         .client_id = mark};
    };
    std::optional<LiveOrder> stop = leg_for(guards.stop, OrderKind::stop),
                             target = leg_for(guards.take_profit, OrderKind::take_profit);
    if (stop && target && traits_.links_legs && is_near(stop->units, target->units)) {
        stop->take_profit = target->price;
        stop->take_profit_id = target->id;
        target.reset();
    }
    // Both can't hold the same coins.
    if (target) (stop && traits_.is_spot ? legs.watched : legs.resting).push_back(*target);
    if (stop) legs.resting.push_back(*stop);
}

// Where the market is beyond a trigger, no order can rest: what it is for trades at once. The venue's own price decides,
// for it decides about all that rests there. Tells whether anything has changed.
bool LiveWallet::spring(const Symbol& symbol, const Legs& legs) {
    if (legs.resting.empty() && legs.watched.empty()) return false;
    const Answer<SymbolTable<double>> prices = venue().fetch_prices({&symbol, 1});
    if (!prices) flow_->log.add(prices.error());
    const double* price = prices ? prices->find(symbol) : nullptr;
    if (!price) return false;

    std::vector<LiveOrder> sprung;
    for (const std::vector<LiveOrder>* some : {&legs.resting, &legs.watched}) {
        for (const LiveOrder& leg : *some) {
            if (const auto order = sprung_at(leg, *price)) sprung.push_back(*order);
        }
    }
    if (sprung.empty()) return false;
    const double position = own(symbol);
    const bool is_free = withdraw_all(symbol, [](const LiveOrder& order) { return order.is_leg(); });
    if (!is_free || own(symbol) != position) return true;
    for (const LiveOrder& order : sprung) {
        if (const Answer<void> placed = flow_->place(order); !placed) flow_->log.add(placed.error());
    }
    return true;
}

// Has just those orders rest that the position and the wishes ask for. Most of the time they do.
Answer<void> LiveWallet::keep_guarded(const Symbol& symbol) {
    const auto is_resting_leg = [&](const LiveOrder& order) {
        return order.symbol == symbol && is_own(order) && order.is_leg() && !order.is_over;
    };
    const auto is_left = [&](const LeftPosition& left) { return !state().run && left.symbol == symbol; };
    state().guards.erase_if(symbol, [](const Guards& guards) { return !guards.stop && !guards.take_profit; });
    if (!state().guards.find(symbol) && std::ranges::none_of(state().left, is_left) &&
        std::ranges::none_of(state().orders, is_resting_leg)) {
        return {};
    }
    if (!flow_->settle(symbol)) return {};  // the position isn't known: the next bar tries again
    // Those of a position that is gone would guard the next one.
    if (Guards* guards = state().guards.find(symbol)) {
        const double held = own(symbol);
        for (std::optional<Guard>* guard : {&guards->stop, &guards->take_profit}) {
            if (*guard && (!is_sellable(symbol, held) || !(*guard)->is_for(held))) guard->reset();
        }
    }
    const Answer<InstrumentGrid> grid = venue().grid(symbol);
    if (!grid) return std::unexpected(grid.error());

    Legs wanted;
    bool has_looked = false;  // at the price
    for (double position = std::nan("");
         position != own(symbol);) {  // it changes where a stop trades meanwhile
        position = own(symbol);
        if (!state().run) fit_left_positions(symbol);
        wanted = wanted_legs(symbol, *grid);
        std::set<std::string> serving;
        std::erase_if(wanted.resting, [&](const LiveOrder& leg) {
            const auto resting = std::ranges::find_if(state().orders, [&](const LiveOrder& resting) {
                return is_resting_leg(resting) && !serving.contains(resting.client_id) &&
                       flow_->left_by(resting) == flow_->left_by(leg) && serves(resting, leg, *grid);
            });
            return resting != state().orders.end() && serving.insert(resting->client_id).second;
        });
        if (!std::exchange(has_looked, true) && spring(symbol, wanted)) {
            if (!flow_->settle(symbol)) return {};
            position = std::nan("");
            continue;
        }
        if (!withdraw_all(symbol, [&](const LiveOrder& order) {
                return order.is_leg() && !serving.contains(order.client_id);
            })) {
            return {};  // logged; what is left stays tracked
        }
    }
    for (LiveOrder& leg : wanted.resting) {
        if (Answer<void> placed = flow_->place(std::move(leg)); !placed) return placed;
    }
    return {};
}

void LiveWallet::keep_all_guarded() {
    std::set<Symbol> symbols;
    for (const auto& [symbol, guards] : state().guards) symbols.insert(symbol);
    for (const LeftPosition& left : state().left) symbols.insert(left.symbol);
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
