#include "live/legs.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "live/holdings.h"

namespace torvex {
namespace {

// Whether a resting order does what another would.
bool serves(const LiveOrder& resting, const LiveOrder& wanted, const InstrumentGrid& grid) {
    return resting.kind == wanted.kind && resting.side == wanted.side && is_near(resting.price, wanted.price) &&
           resting.take_profit.has_value() == wanted.take_profit.has_value() &&
           is_near(resting.take_profit.value_or(0.0), wanted.take_profit.value_or(0.0)) &&
           (wanted.reduces || !resting.reduces) && is_near(grid.lots(resting.left()), grid.lots(wanted.units));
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

struct Legs {
    bool reduce = true;    // the position, and never turn it round
    double guarded = 0.0;  // of the holdings so far
    std::vector<LiveOrder> resting{};
    std::vector<LiveOrder> watched{};  // for which there is no room at the venue
};

// As many of the units as there are of the position, which loses them.
double take(double& position, double units) {
    const double taken = units > 0.0 ? std::clamp(position, 0.0, units) : std::clamp(position, units, 0.0);
    position -= taken;
    return taken;
}

// What both legs would sell, in one order. They keep what they sell beyond that, if anything.
LiveOrder take_linked(std::optional<LiveOrder>& stop, std::optional<LiveOrder>& target, double both,
                      const InstrumentGrid& grid) {
    if (grid.is_too_small(both, stop->price)) both = std::fmin(stop->units, target->units);
    LiveOrder linked = *stop;
    linked.take_profit = target->price;
    linked.take_profit_id = target->id;
    linked.units = both;
    for (std::optional<LiveOrder>* leg : {&stop, &target}) {
        LiveOrder& rest = **leg;
        rest.units = rest.asked = grid.lots(rest.units - both);
        if (grid.is_too_small(rest.units, rest.price)) leg->reset();
    }
    if (stop) linked.asked -= stop->units;
    return linked;
}

void add_legs(const OrderFlow& flow, Legs& legs, const LiveHolding& holding, const InstrumentGrid& grid) {
    const double held = holding.units;
    const Guards& guards = holding.guards;
    const VenueTraits traits = flow.venue().traits();
    // Holdings end within a lot, but together they have as many as the position.
    const double before = grid.lots(std::exchange(legs.guarded, legs.guarded + std::fabs(held))),
                 whole = grid.lots(grid.lots(legs.guarded) - before);
    const auto leg_for = [&](const std::optional<Guard>& guard, OrderKind kind) -> std::optional<LiveOrder> {
        if (!guard) return std::nullopt;
        const Means means{.funds = 0, .equity = 0, .position = held};
        const double asked = units_of(guard->size, guard->trigger, means), price = grid.on_tick(guard->trigger);
        const double units = asked < std::fabs(held) ? grid.lots(asked) : whole;
        if (price <= 0.0 || grid.is_too_small(units, price)) return std::nullopt;  // nobody ever trades at 0
        return LiveOrder{.symbol = holding.symbol,
                         .side = held > 0.0 ? Side::sell : Side::buy,
                         .kind = kind,
                         .units = units,
                         .asked = std::fmax(std::fmin(asked, std::fabs(held)), units),
                         .price = price,
                         .reduces = legs.reduce,
                         .is_of_run = flow.state.run.has_value(),
                         .id = guard->id,
                         .client_id = holding.mark};
    };
    std::optional<LiveOrder> stop = leg_for(guards.stop, OrderKind::stop),
                             target = leg_for(guards.take_profit, OrderKind::take_profit);
    // The price can get to one after the other before anybody looks, and no unit may be sold twice.
    const double both = stop && target ? grid.lots(stop->units + target->units - whole) : 0.0;
    if (traits.links_legs && both > 0.0) legs.resting.push_back(take_linked(stop, target, both, grid));
    // Both can't hold the same coins, and what a child is short of at a spot venue is only owed to its siblings.
    const bool is_owed = traits.is_spot && held < 0.0;
    if (target) (is_owed || (stop && traits.is_spot) ? legs.watched : legs.resting).push_back(*target);
    if (stop) (is_owed ? legs.watched : legs.resting).push_back(*stop);
}

// What the venue doesn't take in one order rests in several.
void split(std::vector<LiveOrder>& legs, double most) {
    for (std::size_t i = 0; i < legs.size(); ++i) {
        if (legs[i].units <= most) continue;
        LiveOrder rest = legs[i];
        rest.units -= most;
        rest.asked -= most;
        legs[i].units = legs[i].asked = most;
        legs.insert(legs.begin() + static_cast<std::ptrdiff_t>(i) + 1, std::move(rest));
    }
}

Legs wanted_legs(const OrderFlow& flow, const Symbol& symbol, const InstrumentGrid& grid) {
    double free = flow.own(symbol);
    if (flow.venue().traits().is_spot) {
        // Coins can leave an account without a trade.
        free = std::fmin(std::fmax(flow.held(symbol) - flow.missing(symbol), 0.0), free);
    }
    for (const LiveOrder& order : flow.state.orders) {  // what limits are to close
        const bool is_limit = order.symbol == symbol && order.kind == OrderKind::limit && flow.is_own(order);
        if (is_limit && rests_once(flow, symbol)) take(free, -toward(order.side, order.left()));
    }
    // Children can hold against each other. Then the account has less than one of them, who closes all that he has.
    const double way = free < -kFlat ? -1.0 : 1.0;  // a rounding is no side
    const auto is_against = [&](const LiveHolding& held) {
        return flow.state.run && held.symbol == symbol && !held.is_leaving && held.units * way < 0.0;
    };
    Legs legs;
    const std::vector<LiveHolding>& holdings = flow.trader().holdings;
    for (const LiveHolding& held : holdings | std::views::filter(is_against)) {
        if (flow.venue().traits().is_spot) continue;
        legs.reduce = false;
        free -= held.units;
    }
    for (LiveHolding held : holdings) {
        if (held.symbol != symbol) continue;
        if (!is_against(held)) held.units = take(free, held.units);
        add_legs(flow, legs, held, grid);
    }
    if (const Guards* guards = flow.trader().guards.find(symbol))
        add_legs(flow, legs, {.symbol = symbol, .units = free, .guards = *guards}, grid);
    split(legs.resting, grid.most());
    return legs;
}

// Whoever has made the position smaller has sold his own units first.
void fit_left_positions(OrderFlow& flow, const Symbol& symbol) {
    double rest = flow.own(symbol);
    std::erase_if(flow.state.user.holdings, [&](LiveHolding& left) {
        if (left.symbol != symbol) return false;
        return is_flat(left.units = take(rest, left.units));
    });
}

// Where the market is beyond a trigger, no order can rest: what it is for trades at once. The venue's own price decides,
// for it decides about all that rests there. Tells whether anything has changed.
bool spring(OrderFlow& flow, const Symbol& symbol, const Legs& legs, const std::set<std::string>& serving) {
    if (legs.resting.empty() && legs.watched.empty()) return false;
    const Answer<SymbolTable<double>> prices = flow.venue().fetch_prices({&symbol, 1});
    if (!prices) flow.log.add(prices.error());
    const double* price = prices ? prices->find(symbol) : nullptr;
    if (!price) return false;

    std::vector<LiveOrder> sprung;
    for (const std::vector<LiveOrder>* some : {&legs.resting, &legs.watched}) {
        for (const LiveOrder& leg : *some) {
            if (const auto order = sprung_at(leg, *price)) sprung.push_back(*order);
        }
    }
    if (sprung.empty()) return false;
    const double position = flow.own(symbol);
    // What guards the other holdings rests on.
    const auto is_in_the_way = [&](const LiveOrder& order) {
        const auto is_for_same = [&](const LiveOrder& leg) {
            return flow.holding_of(leg) == flow.holding_of(order);
        };
        return order.is_leg() &&
               (!serving.contains(order.client_id) || std::ranges::any_of(sprung, is_for_same));
    };
    const bool is_free = withdraw_all(flow, symbol, is_in_the_way);
    if (!is_free || flow.own(symbol) != position) return true;
    for (const LiveOrder& order : sprung) {
        if (const Answer<void> placed = flow.place(order); !placed) flow.log.add(placed.error());
    }
    return true;
}

auto rests_for(const OrderFlow& flow, const Symbol& symbol) {
    return [&](const LiveOrder& order) {
        return order.symbol == symbol && flow.is_own(order) && order.is_leg() && !order.is_over;
    };
}

// Drops the legs for which an order rests already, and gives the client ids of those orders.
std::set<std::string> drop_served(OrderFlow& flow, const Symbol& symbol, std::vector<LiveOrder>& legs,
                                  const InstrumentGrid& grid) {
    const auto is_of_same_run = [&](const LiveOrder& resting, const LiveOrder& leg) {
        if (flow.state.run) return true;
        const LiveHolding *left = flow.holding_of(resting), *wanted = flow.holding_of(leg);
        return left && wanted ? left->mark == wanted->mark : left == wanted;
    };
    std::set<std::string> serving;
    std::erase_if(legs, [&](const LiveOrder& leg) {
        const auto resting = std::ranges::find_if(flow.state.orders, [&](const LiveOrder& resting) {
            return rests_for(flow, symbol)(resting) && !serving.contains(resting.client_id) &&
                   is_of_same_run(resting, leg) && serves(resting, leg, grid);
        });
        if (resting == flow.state.orders.end()) return false;
        resting->id = leg.id;
        resting->take_profit_id = leg.take_profit_id;
        resting->asked = resting->traded.units + leg.asked;
        return serving.insert(resting->client_id).second;
    });
    return serving;
}

// Whether all that the account has of a symbol is a single strategy's. Then no order that only reduces it can trade what is
// somebody else's.
bool is_all_of_one(const OrderFlow& flow, const Symbol& symbol) {
    return flow.state.run && !rests_once(flow, symbol) && !has_holdings(flow, symbol);
}

// Places an order for a leg. Where the venue refuses its new price, the one before guards better than nothing.
Answer<void> place_leg(OrderFlow& flow, const LiveOrder& leg, std::span<const LiveOrder> before) {
    const Answer<void> placed = flow.place(leg);
    // Among children the size tells whose it was.
    const auto old = std::ranges::find_if(before, [&](const LiveOrder& order) {
        const bool is_his = !has_holdings(flow, leg.symbol) || is_near(order.units, leg.units);
        return order.kind == leg.kind && order.side == leg.side && is_his;
    });
    const bool is_refused = !placed && placed.error().sense == LiveError::Sense::refused;
    if (!is_refused || old == before.end()) return placed;
    LiveOrder again = leg;
    again.price = old->price;
    again.take_profit = old->take_profit;
    if (const Answer<void> kept = flow.place(again); !kept) flow.log.add(kept.error());
    return placed;
}

Answer<void> fit_legs(OrderFlow& flow, const Symbol& symbol) {
    const auto is_resting_leg = rests_for(flow, symbol);
    SymbolTable<Guards>& all_guards = flow.trader().guards;
    all_guards.erase_if(symbol, [](const Guards& guards) { return guards.is_empty(); });
    if (!all_guards.find(symbol) && !has_holdings(flow, symbol) &&
        std::ranges::none_of(flow.state.orders, is_resting_leg)) {
        return {};
    }
    if (!flow.settle(symbol)) return {};  // the position isn't known: the next bar tries again
    // Those of a position that is gone would guard the next one.
    if (Guards* guards = all_guards.find(symbol)) {
        const double held = flow.own(symbol);
        for (std::optional<Guard>* guard : guards->both()) {
            if (*guard && (!flow.is_sellable(symbol, held) || !(*guard)->is_for(held))) guard->reset();
        }
    }
    const Answer<InstrumentGrid> grid = flow.venue().grid(symbol);
    if (!grid) return std::unexpected(grid.error());
    // What may be there still is guarded as it was.
    if (!is_flat(flow.missing(symbol)) && std::ranges::any_of(flow.state.orders, is_resting_leg)) return {};

    Legs wanted;
    std::vector<LiveOrder> before;  // that others are to replace
    bool has_looked = false;        // at the price
    for (double position = std::nan("");
         position != flow.own(symbol);) {  // it changes where a stop trades meanwhile
        position = flow.own(symbol);
        if (!flow.state.run) fit_left_positions(flow, symbol);
        wanted = wanted_legs(flow, symbol, *grid);
        const std::set<std::string> serving = drop_served(flow, symbol, wanted.resting, *grid);
        if (!std::exchange(has_looked, true) && spring(flow, symbol, wanted, serving)) {
            if (!flow.settle(symbol)) return {};
            position = std::nan("");
            continue;
        }
        std::set<std::string> outdated;
        for (const LiveOrder& order : flow.state.orders) {
            if (!is_resting_leg(order) || serving.contains(order.client_id)) continue;
            outdated.insert(order.client_id);
            before.push_back(order);
        }
        // Between two stops that rest one after the other, a process could die. Of two that rest together, the second finds
        // nothing left to reduce.
        const bool overlaps = !outdated.empty() && is_all_of_one(flow, symbol);
        if (overlaps) {
            std::erase_if(wanted.resting, [&](const LiveOrder& leg) { return flow.place(leg).has_value(); });
        }
        const auto is_outdated = [&](const LiveOrder& order) { return outdated.contains(order.client_id); };
        if (!withdraw_all(flow, symbol, is_outdated)) return {};  // logged; what is left stays tracked
        if (!overlaps) continue;
        if (!flow.follow(is_resting_leg)) return {};
        position = std::nan("");  // the venue may not have kept both
    }
    // Where one is refused, such as for want of free coins, another may still find room.
    Answer<void> told;
    for (const LiveOrder& leg : wanted.resting) {
        const Answer<void> placed = place_leg(flow, leg, before);
        if (!placed && told) told = placed;
        if (!placed && placed.error().sense != LiveError::Sense::refused) break;
    }
    return told;
}

// A stop that the price has jumped over rests on, and guards nothing: what it is for trades at once, where no order rests.
void withdraw_passed(OrderFlow& flow) {
    std::vector<LiveOrder> legs;
    std::ranges::copy_if(flow.state.orders, std::back_inserter(legs), [&](const LiveOrder& order) {
        return order.is_leg() && flow.is_own(order) && !order.is_over;
    });
    if (legs.empty() || !flow.venue().traits().stops_have_limits) return;
    std::vector<Symbol> symbols;
    for (const LiveOrder& leg : legs) symbols.push_back(leg.symbol);
    const Answer<SymbolTable<double>> prices = flow.venue().fetch_prices(symbols);
    if (!prices) return flow.log.add(prices.error());
    for (const LiveOrder& leg : legs) {
        const double* price = prices->find(leg.symbol);
        if (price && sprung_at(leg, *price)) flow.withdraw(leg.client_id);
    }
}

}  // namespace

bool is_near(double left, double right) {
    return std::fabs(left - right) <= kFlat * std::fmax(1.0, std::fabs(left));
}

bool rests_once(const OrderFlow& flow, const Symbol& symbol) {
    const double held = flow.held(symbol);
    return flow.venue().traits().is_spot || !is_flat(held - flow.own(symbol), held);
}

bool withdraw_all(OrderFlow& flow, const Symbol& symbol,
                  const std::function<bool(const LiveOrder&)>& is_to_go) {
    std::vector<std::string> ids;
    for (const LiveOrder& order : flow.state.orders) {
        if (order.symbol == symbol && flow.is_own(order) && !order.is_over && is_to_go(order)) {
            ids.push_back(order.client_id);
        }
    }
    return std::ranges::all_of(ids, [&](const std::string& id) { return flow.withdraw(id); });
}

bool keep_guarded(OrderFlow& flow, const Symbol& symbol) {
    const Answer<void> kept = fit_legs(flow, symbol);
    for (LiveOrder& order : flow.state.orders) order.is_found &= order.symbol != symbol;
    if (!kept) flow.log.add(kept.error());
    return kept.has_value();
}

void keep_all_guarded(OrderFlow& flow) {
    withdraw_passed(flow);
    std::set<Symbol> symbols;
    for (const auto& [symbol, guards] : flow.trader().guards) symbols.insert(symbol);
    for (const LiveHolding& holding : flow.trader().holdings) symbols.insert(holding.symbol);
    for (const LiveOrder& order : flow.state.orders) {
        if (order.is_leg() && flow.is_own(order)) symbols.insert(order.symbol);
    }
    // A dead process knew more than the state that was saved before. What it has placed for a run stays until the strategy
    // has spoken, which it doesn't of a position that is gone.
    for (const LiveOrder& order : flow.state.orders) {
        const bool is_of_dead = flow.state.run && order.is_found && order.is_leg() && !order.is_over;
        if (is_of_dead && (!is_flat(flow.own(order.symbol)) || has_holdings(flow, order.symbol)))
            symbols.erase(order.symbol);
    }
    for (const Symbol& symbol : symbols) keep_guarded(flow, symbol);
}

}  // namespace torvex
