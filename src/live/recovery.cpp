// Another process goes on where one has ended, which may have ordered more than its last saved state tells.
#include <algorithm>

#include "live/order_flow.h"
#include "portfolio/shares.h"

namespace torvex {
namespace {

using Sense = LiveError::Sense;

constexpr std::int64_t kClockError = 60'000;  // what the times in client ids and the venue's may differ by
// How far back orders may be unknown though the account was read after them: those of a second process beside this one, and
// what a busy venue has taken and didn't find.
constexpr std::int64_t kBeside = 600'000;

}  // namespace

Status OrderFlow::check_owner(const LiveState& saved) const {
    const VenueTraits traits = venue_->traits();
    if (saved.venue != traits.data_source) {
        return torvex::refuse(
            fill("the state is of an account at {}, and this one is at {}", saved.venue, traits.data_source));
    }
    if (saved.is_demo.value_or(traits.is_demo) != traits.is_demo) {
        return torvex::refuse(traits.is_demo
                                  ? "the state is of an account with real money, and this is a demo account"
                                  : "the state is of a demo account, and this one trades real money");
    }
    if (saved.owner.empty() || account_.owner.empty() || saved.owner == account_.owner) return {};
    // Where nothing but the key tells whose an account is, a new key looks like another account.
    const char* advice = saved.owner.starts_with("key ")
                             ? ". If it is the same one with a new API key, set the state's `owner` to \"\""
                             : "";
    return torvex::refuse(fill("the state is of another account at {}: that of {}, and this is {}{}",
                               saved.venue, saved.owner, account_.owner, advice));
}

void OrderFlow::restore(LiveState saved) {
    const bool is_from_here = std::ranges::find(marks_, saved.mark) != marks_.end() &&
                              std::ranges::none_of(state.orders, [](const LiveOrder& order) {
                                  return !order.is_over && !order.is_known;
                              });
    recovery_ = {saved.mark, saved.last_stamp, is_from_here ? 0 : venue_->now() + kValidity + kLate};
    // Orders of another mark rest on, whoever goes on from the saved state, and so do the wishes behind them.
    for (LiveOrder& order : state.orders) {
        const bool is_saved =
            std::ranges::find(saved.orders, order.client_id, &LiveOrder::client_id) != saved.orders.end();
        if (is_saved || order.client_id.starts_with(saved.mark)) continue;
        SymbolTable<Guards>& guards = saved.user.guards;
        const Guards* own = trader().guards.find(order.symbol);
        if (order.is_leg() && own && !holding_of(order) && !guards.find(order.symbol))
            guards[order.symbol] = *own;
        // What they have traded since then is news to it. Of those that are over, the account's fills tell.
        if (!saved.run) {
            if (order.is_over) continue;
            order.told = {};
        } else if (!order.is_over && order.traded.units > 0.0) {
            saved.others_fills.push_back(order.as_fill(order.traded, venue_->now()));
        }
        order.is_of_run = false;
        if (!order.is_over) {
            saved.held.by_asset[venue_->asset_of(order.symbol)] += toward(order.side, order.traded.units);
        }
        saved.orders.push_back(std::move(order));
    }
    for (LiveHolding& left : state.user.holdings) {
        const auto is_same = [&](const LiveHolding& known) {
            return known.mark == left.mark && known.symbol == left.symbol && known.owner == left.owner;
        };
        if (left.mark != saved.mark && std::ranges::none_of(saved.user.holdings, is_same)) {
            saved.user.holdings.push_back(std::move(left));
        }
    }
    saved.last_stamp = std::max(saved.last_stamp, state.last_stamp);
    saved.next_id = std::max(saved.next_id, state.next_id);
    state = std::move(saved);
    knows_held_ = !state.held.by_asset.empty();
    forget_reading();
}

LiveState OrderFlow::state_to_save() const {
    LiveState saved = state;
    if (recovery_) {  // nobody has looked for later orders yet
        saved.mark = recovery_->mark;
        saved.last_stamp = recovery_->since;
    }
    return saved;
}

// Of an order that was found at the venue. It can be of a run that nobody goes on with.
Guards& OrderFlow::guards_behind(const LiveOrder& leg) {
    if (LiveHolding* holding = holding_of(leg)) return holding->guards;
    if (state.run || leg.client_id.starts_with(state.mark)) return trader().guards[leg.symbol];
    state.user.holdings.push_back({.mark = recovery_->mark, .symbol = leg.symbol});
    return state.user.holdings.back().guards;
}

// What of a run's position an order of another process closes. It is known by its size.
LiveHolding* OrderFlow::closed_by(const LiveOrder& order) {
    if (!state.run || order.kind == OrderKind::limit) return nullptr;
    LiveHolding* closed = nullptr;
    double least = order.is_leg() ? 1.0 - kAll : kLot;  // that its size may differ by
    for (LiveHolding& holding : state.run->holdings) {
        if (holding.symbol != order.symbol || holding.guards.is_empty()) continue;
        const double off = std::fabs(toward(order.side, -holding.units) / order.units - 1.0);
        if (off > least || (closed && off == least)) continue;
        closed = &holding;
        least = off;
    }
    return closed;
}

// The last stop that was placed is the one that is meant, together with what rests beside it at the same price. A run
// guards all that it has.
void OrderFlow::recover_guards(LiveOrder& order) {
    Guards& guards = guards_behind(order);
    const auto recover = [&](OrderKind kind, double trigger, OrderId& id) {
        std::optional<Guard>& guard = guards.of(kind);
        double units = order.units;
        for (const LiveOrder& other : state.orders) {
            const bool is_beside =
                guard && is_flat(guard->trigger - trigger, trigger) && other.is_for(guard->id);
            if (!is_beside || other.left() <= 0.0) continue;
            units += other.left();
            id = guard->id;
        }
        guard = Guard{trigger, state.run ? Size::position_fraction(1.0) : Size::units(units), id,
                      order.side == Side::sell ? Side::buy : Side::sell};
    };
    recover(order.kind, order.price, order.id);
    if (order.take_profit) recover(OrderKind::take_profit, *order.take_profit, order.take_profit_id);
}

// An older state does not say what was held. What runs own was there at least.
void OrderFlow::recover_holdings() {
    for (const auto& [symbol, mark] : state.marks) {
        const std::string asset = venue_->asset_of(symbol);
        if (state.run) state.held.by_asset[asset] = own_of(asset);
    }
    for (const LiveHolding& left : state.user.holdings)
        state.held.by_asset[venue_->asset_of(left.symbol)] += left.units;
}

Answer<void> OrderFlow::recover() {
    if (!recovery_) return {};
    if (const std::int64_t left = recovery_->not_before - venue_->now(); left > 0) {
        venue_->wait(std::chrono::milliseconds(left));
    }
    for (const auto& [symbol, mark] : state.marks) venue_->call_it(symbol);
    if (state.held.by_asset.empty()) recover_holdings();
    const std::int64_t since = recovery_->since - kBeside;
    Answer<std::vector<LiveOrder>> found =
        venue_->find_orders(recovery_->mark, std::max<std::int64_t>(since - kClockError, 0));
    if (!found) return std::unexpected(found.error());
    std::erase_if(*found, [&](const LiveOrder& order) {
        const bool is_known = sent_at(order) <= recovery_->since && state.own_ids.contains(order.venue_id);
        return sent_at(order) <= since || is_known || find(order.client_id);
    });
    std::ranges::sort(*found, {}, &LiveOrder::client_id);
    // One that has traded in the meantime can be in two of the venue's lists.
    const auto repeated = std::ranges::unique(*found, {}, &LiveOrder::client_id);
    found->erase(repeated.begin(), repeated.end());
    // By what each of them has left of a position, the orders after it are known.
    if (const Answer<void> followed = follow(); !followed && followed.error().sense != Sense::refused)
        return followed;
    const Answer<std::vector<Answer<OrderState>>> states = venue_->look_up(*found);
    if (!states) return std::unexpected(states.error());
    for (std::size_t i = 0; i < found->size(); ++i) {
        LiveOrder& order = (*found)[i];
        order.id = state.next_id.take();
        if (order.take_profit) order.take_profit_id = state.next_id.take();
        if (const LiveHolding* closed = closed_by(order)) {
            order.id = order.take_profit_id =
                closed->guards.stop ? closed->guards.stop->id : closed->guards.take_profit->id;
        }
        order.asked = order.units;
        order.is_known = order.is_found = true;
        order.is_of_run = state.run.has_value();
        state.last_stamp = std::max(state.last_stamp, sent_at(order));
        state.own_ids.by_id[order.venue_id] = venue_->now();
        if (order.is_leg()) recover_guards(order);
        state.orders.push_back(order);
        if (!(*states)[i]) continue;
        learn(state.orders.back(), *(*states)[i]);
        if (!state.run || sent_at(order) > recovery_->since) continue;
        // The last process has seen its trades, and taken them for those of the user.
        const Traded& traded = state.orders.back().traded;
        state.run->others_cash += toward(order.side, traded.cost) + traded.fee;
        state.held.by_asset[venue_->asset_of(order.symbol)] -= toward(order.side, traded.units);
    }
    recovery_.reset();
    return {};
}

}  // namespace torvex
