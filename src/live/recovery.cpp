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
constexpr std::int64_t kTurn = 10'000;             // in which a process does what is to do on a bar
constexpr std::int64_t kSilence = 7 * 86'400'000;  // after which another has surely ended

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
    // Older marks had a digit more.
    saved.mark = mark_of(saved.mark);
    for (LiveHolding& left : saved.user.holdings) left.mark = mark_of(left.mark);
    began_at_ = venue_->now();                // what was ordered since the state was saved is no other's
    if (state.turn > 0 || saved.turn == 0) {  // else it goes on with what the last process knew of another
        saved.process = state.process;
        saved.turn = state.turn;
        saved.met_at = state.met_at;
    }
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
    for (const auto& [symbol, price] : state.prices) {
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
    for (const auto& [symbol, price] : state.prices) venue_->call_it(symbol);
    if (state.held.by_asset.empty()) recover_holdings();
    seeks_company_ = false;
    if (Answer<void> taken = take_over(recovery_->mark, recovery_->since); !taken) return taken;
    recovery_.reset();
    return {};
}

// The orders of other processes for the same run, which are its own. All that were known until then are passed over.
Answer<void> OrderFlow::take_over(const std::string& mark, std::int64_t until) {
    const std::int64_t since = until - kBeside;
    Answer<std::vector<LiveOrder>> found =
        venue_->find_orders(mark, std::max<std::int64_t>(since - kClockError, 0));
    if (!found) return std::unexpected(found.error());
    std::erase_if(*found, [&](const LiveOrder& order) {
        return sent_at(order) <= since || state.own_ids.contains(order.venue_id) || find(order.client_id);
    });
    if (found->empty()) return {};
    std::ranges::sort(*found, {},
                      [](const LiveOrder& order) { return std::pair(sent_at(order), order.client_id); });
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
        meet(order);
        if (!(*states)[i]) continue;
        learn(state.orders.back(), *(*states)[i]);
        if (state.run) take_back(state.orders.back(), (*states)[i]->children);
    }
    return {};
}

// Its trades may have been taken for the user's, where its venue had told of them before it listed the order.
void OrderFlow::take_back(const LiveOrder& order, std::vector<std::string> ids) {
    ids.push_back(order.venue_id);
    const auto is_users = [&](const std::string& id) { return state.users_ids.by_id.erase(id) > 0; };
    if (std::ranges::count_if(ids, is_users) == 0) return;
    const Traded& traded = order.traded;
    const auto is_of_order = [&](const VenueFill& fill) {
        return std::ranges::find(ids, fill.order_id) != ids.end();
    };
    if (std::erase_if(state.others_fills, is_of_order) == 0)
        state.run->others_cash += toward(order.side, traded.cost) + traded.fee;
    state.held.by_asset[venue_->asset_of(order.symbol)] -= toward(order.side, traded.units);
}

// On each bar, and wherever somebody has traded, another process may have ordered something for the same run.
Answer<void> OrderFlow::seek_company(const std::vector<VenueFill>& fills) {
    if (!state.run || !state.seen.since) return {};
    const auto is_unknown = [&](const VenueFill& fill) { return !state.own_ids.contains(fill.order_id); };
    if (!seeks_company_ && std::ranges::none_of(fills, is_unknown)) return {};
    seeks_company_ = false;
    Answer<void> taken = take_over(state.mark, state.last_stamp);
    if (!taken) seeks_company_ = true;
    return taken;
}

// A job can be started twice. The other may not know of this process yet, and goes first; once both know, one of them waits for
// longer. Whoever comes last finds done what is to do.
void OrderFlow::meet(const LiveOrder& order) {
    const Aim* aim = state.run ? state.run->aims.find(order.symbol) : nullptr;
    if (aim && !order.rests() && sent_at(order) < aim->sent) crowded_.insert(order.symbol);
    if (sent_at(order) <= began_at_) return;
    const bool is_known = is_beside_another();
    state.met_at = std::max(state.met_at, sent_at(order));
    while (process_of(order) == state.process) renew_process();
    state.turn = process_of(order) > state.process ? kTurn : 2 * kTurn;
    if (is_known) return;
    wait_for_turn();
    ++news_;
}

bool OrderFlow::is_beside_another() const {
    return state.run && state.turn > 0 && venue_->now() - state.met_at < kSilence;
}

void OrderFlow::wait_for_turn() {
    seeks_company_ = true;
    const std::int64_t end = venue_->now() + (is_beside_another() ? state.turn : 0);
    while (venue_->now() < end && !venue_->is_interrupted()) venue_->wait(std::chrono::seconds(1));
}

}  // namespace torvex
