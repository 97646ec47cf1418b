#include "live/fills.h"

#include <algorithm>

#include "live/legs.h"

namespace torvex {
namespace {

// --- by others --------------------------------------------------------------------------------------------

// What a fill has taken from the run, given those after it. A process that is told of it late has to go by what was held
// then: the run may have turned its position round since.
double lost_by(const OrderFlow& flow, const VenueFill& fill, std::span<const VenueFill> later) {
    double own = flow.own(fill.symbol), held = flow.held(fill.symbol);
    for (const VenueFill& other : later) {
        if (other.symbol == fill.symbol) held -= toward(other.side, other.units);
    }
    for (const LiveOrder& order : flow.state.orders) {
        if (order.symbol != fill.symbol || !flow.is_own(order) || OrderFlow::sent_at(order) <= fill.time)
            continue;
        own -= toward(order.side, order.untold().units);
        held -= toward(order.side, order.untold().units);
    }
    const double left = std::fmax(toward(fill.side, -held), 0.0);
    return std::clamp(toward(fill.side, -own) - left, 0.0, fill.units);
}

void add(OrderFlow& flow, const VenueFill& fill, double units) {
    flow.state.orders.push_back({.symbol = fill.symbol,
                                 .side = fill.side,
                                 .kind = flow.state.run ? OrderKind::liquidation : OrderKind::market,
                                 .units = units,
                                 .asked = units,
                                 .is_of_run = flow.state.run.has_value(),
                                 .id = flow.state.next_id.take(),
                                 .client_id = fill.fill_id,
                                 .is_known = true,
                                 .is_over = true,
                                 .traded = {units, units * fill.price, fill.fee * units / fill.units}});
}

// Fills of orders that were placed elsewhere. By hand they are told like the account's own. To a run they are its
// user's, and so are those of his orders here, unless they have sold what the run owned: no venue leaves two sides of
// a position open, and none lends coins. Then the run has to know, whether the venue has liquidated the account or the
// user has closed it.
void add_others_fills(OrderFlow& flow) {
    std::vector<VenueFill> fills = flow.take_others_fills();
    std::ranges::stable_sort(fills, {}, &VenueFill::time);
    for (std::size_t i = 0; i < fills.size(); ++i) {
        const VenueFill& fill = fills[i];
        if (!flow.state.run && flow.state.own_ids.contains(fill.order_id))
            continue;  // the order itself tells of it
        double units = fill.units;
        if (flow.state.run) {
            const double lost = lost_by(flow, fill, std::span(fills).subspan(i + 1));
            units = is_flat(lost, fill.units) ? 0.0 : lost;
            const double users = (fill.units - units) / fill.units;
            const Answer<InstrumentGrid> grid = flow.venue().grid(fill.symbol);
            if (grid ||
                grid.error().sense != LiveError::Sense::refused) {  // else it was paid for in other money
                flow.state.run->others_cash -= (toward(fill.side, fill.units * fill.price) + fill.fee) * users;
            }
            if (units == 0.0) continue;
        }
        add(flow, fill, units);
    }
}

// Coins can leave an account without a trade, the venue may have closed a position, and what was bought on paper has never
// been there. The run is told as of a sale, which brings it nothing.
void drop_what_is_gone(OrderFlow& flow) {
    const bool has_nothing = std::exchange(flow.state.run->is_from_paper, false);
    for (const auto& [symbol, units] : owned_by_run(flow).held()) {
        if (flow.venue().asset_of(symbol).empty()) continue;  // and so it isn't known what is held of it
        const double held = has_nothing ? 0.0 : std::copysign(1.0, units) * flow.held(symbol);
        const double missing = std::fabs(units) - std::fmax(held, 0.0);
        const Answer<InstrumentGrid> grid = flow.venue().grid(symbol);
        if (missing <= 0.0 || is_flat(grid ? grid->lots(missing) : missing)) continue;
        flow.log.add(
            LiveError{fill("the account lacks {} {} of the {} that the run owned: it goes on without them",
                           missing, symbol.str(), units),
                      LiveError::Sense::refused});
        const Side side = units > 0.0 ? Side::sell : Side::buy;
        const double price = flow.price_of(symbol);
        add(flow, {.symbol = symbol, .side = side, .units = missing, .price = price}, missing);
        if (flow.venue().traits().is_spot) flow.state.run->own.cash -= missing * price;
    }
}

// --- by its own orders ------------------------------------------------------------------------------------

// Orders that were sent for what an earlier one has left are told together with it.
void join_exits(OrderFlow& flow) {
    std::vector<LiveOrder>& orders = flow.state.orders;
    for (std::size_t i = 0; i < orders.size(); ++i) {
        const auto goes_on = [&](const LiveOrder& later) {
            return later.id == orders[i].id && later.side == orders[i].side && later.is_over &&
                   !later.rests() && flow.is_own(later);
        };
        const auto later =
            std::find_if(orders.begin() + static_cast<std::ptrdiff_t>(i) + 1, orders.end(), goes_on);
        if (!orders[i].is_over || !flow.is_own(orders[i]) || later == orders.end()) continue;
        later->traded = later->traded + orders[i].traded;
        later->told = later->told + orders[i].told;
        later->asked = std::fmax(later->asked, orders[i].asked);
        later->kind = orders[i].kind;
        orders.erase(orders.begin() + static_cast<std::ptrdiff_t>(i--));
    }
}

// How many units a run is told of. What is left can be too little to be sold, or an order have nothing else to sell; and
// one that buys takes along what was left before.
double units_to_tell(OrderFlow& flow, const LiveOrder& order, const Traded& untold) {
    LiveRun& run = *flow.state.run;
    const double held = run.own.position(order.symbol);
    const bool sells = toward(order.side, held) < 0.0 && !order.rests();
    if (untold.units <= 0.0 && !sells) return 0.0;
    const double rest = flow.is_sellable(order.symbol, held) ? 0.0 : held;
    const double before = std::exchange(run.remainders[order.symbol], rest);
    const double units = untold.units + toward(order.side, before - rest);
    return is_flat(units) ? 0.0 : units;
}

// A market order is told once, when it is over: whoever waits for it need not know about its pieces.
std::optional<Fill> tell(OrderFlow& flow, LiveOrder& order) {
    if (!order.rests() && !order.is_over) return std::nullopt;
    const Traded untold = order.untold();
    const double price = untold.units > 0.0 ? untold.cost / untold.units : flow.price_of(order.symbol);
    const bool takes_profit =
        order.take_profit && std::fabs(price - *order.take_profit) < std::fabs(price - order.price);
    // A leg closes whole lots of what it was for.
    const bool is_done = order.is_leg() && order.is_over && is_near(order.units, order.traded.units);
    const double unsold = is_done ? std::fmax(order.asked - order.units, 0.0) : 0.0;
    Fill fill{order.symbol,
              order.side,
              untold.units,
              price,
              takes_profit ? OrderKind::take_profit : order.kind,
              takes_profit ? order.take_profit_id : order.id,
              untold.fee,
              order.rests() ? untold.units + unsold : std::fmax(order.asked, untold.units)};
    order.told = order.traded;
    if (flow.state.run) {
        if (untold.units > 0.0) flow.state.run->own.apply(fill);
        fill.units = units_to_tell(flow, order, untold);
        fill.requested_units = std::fmax(fill.requested_units, fill.units);
    }
    const bool is_empty = order.units == 0.0;  // and never went out
    if (fill.units > 0.0 || is_empty) return fill;
    const bool has_failed = order.is_over && !(order.rests() && order.is_known);
    if (has_failed) flow.log.add(Rejection{order.id, order.symbol, WalletError::venue_failure, order.kind});
    return std::nullopt;
}

}  // namespace

Ledger owned_by_run(const OrderFlow& flow) {
    Ledger owned = flow.state.run->own;
    owned.cash -= flow.state.run->drawn;
    for (const LiveOrder& order : flow.state.orders) {
        const Traded untold = order.untold();
        if (!flow.is_own(order) || untold.units <= 0.0) continue;
        owned.apply({order.symbol, order.side, untold.units, untold.cost / untold.units, order.kind, order.id,
                     untold.fee, untold.units});
    }
    return owned;
}

Answer<void> refresh(OrderFlow& flow) {
    if (Answer<void> read = flow.read(); !read) return read;
    add_others_fills(flow);
    if (!flow.state.run) return {};
    drop_what_is_gone(flow);
    // What the run was not told of has not moved its cash yet.
    double cash = flow.account().cash;
    for (const LiveOrder& order : flow.state.orders) {
        if (flow.is_own(order)) cash += toward(order.side, order.untold().cost) + order.untold().fee;
    }
    LiveRun& run = *flow.state.run;
    if (flow.venue().traits().is_spot) {
        // Its own orders alone move it. Its user may bring money and take it, as long as that is not the run's.
        run.drawn = std::fmax(run.own.cash - (cash - std::fmin(run.others_cash, 0.0)), 0.0);
    } else {
        run.own.cash = cash - run.others_cash;  // with funding and interest
    }
    return {};
}

Answer<void> ensure_read(OrderFlow& flow) {
    // A run decides by what it was told on this bar: to read anew would have it act on something else.
    if (!flow.state.run && (!flow.is_read() || !flow.is_current())) return refresh(flow);
    if (flow.is_read()) return {};
    return decode_error("nothing is ordered, because the account could not be read on this bar",
                        LiveError::Sense::unclear);
}

SymbolTable<Wish> unfinished_exits(const OrderFlow& flow) {
    SymbolTable<Wish> unfinished;
    if (!flow.state.run) return unfinished;
    for (const LiveOrder& order : flow.state.orders) {
        if (order.kind != OrderKind::market || !flow.is_own(order) || !order.is_over || !order.is_known)
            continue;
        unfinished.erase(order.symbol);  // the last order counts
        const double held = flow.own(order.symbol);
        const double rest = std::fmin(order.units - order.traded.units, toward(order.side, -held));
        if (order.traded.units <= 0.0 || rest <= 0.0 || !flow.is_sellable(order.symbol, rest)) continue;
        unfinished[order.symbol] = {.id = order.id,
                                    .side = held > 0.0 ? Side::buy : Side::sell,
                                    .size = Size::units(std::fabs(held) - rest),
                                    .held = held};
    }
    return unfinished;
}

std::vector<Fill> tell_fills(OrderFlow& flow, const Wishes& wishes) {
    std::vector<Fill> told;
    if (!flow.state.run && flow.venue().is_interrupted()) return told;  // nobody will see what this call gives
    for (const auto& [symbol, rest] : unfinished_exits(flow)) {
        flow.log.add(Rejection{rest.id, symbol, WalletError::venue_failure, OrderKind::market});
    }
    join_exits(flow);
    // A stop is for what a market order has left, and so it is told after that.
    std::ranges::stable_sort(flow.state.orders, {}, &LiveOrder::rests);
    for (LiveOrder& order : flow.state.orders) {
        if (!flow.is_own(order) || wishes.orders_anew(order)) continue;
        if (std::optional<Fill> fill = tell(flow, order)) told.push_back(std::move(*fill));
    }
    std::erase_if(flow.state.orders, [&](const LiveOrder& order) {
        return order.is_over && order.untold().units <= 0 && !wishes.orders_anew(order);
    });
    return told;
}

}  // namespace torvex
