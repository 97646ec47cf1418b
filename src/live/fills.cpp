// What has traded on the account, as a run or its user is told of it.
#include <algorithm>

#include "live/legs.h"
#include "live/live_wallet.h"

namespace torvex {

// --- by others --------------------------------------------------------------------------------------------

// Fills of orders that were placed elsewhere. By hand they are told like the account's own. To a run they are its
// user's, and so are those of his orders here, unless they have sold what the run owned: no venue leaves two sides of
// a position open, and none lends coins. Then the run has to know, whether the venue has liquidated the account or the
// user has closed it.
void LiveWallet::take_others_fills() {
    std::vector<VenueFill> fills = flow_->take_others_fills();
    std::ranges::stable_sort(fills, {}, &VenueFill::time);
    for (std::size_t i = 0; i < fills.size(); ++i) {
        const VenueFill& fill = fills[i];
        if (!state().run && state().own_ids.contains(fill.order_id)) continue;  // the order itself tells of it
        double units = fill.units;
        if (state().run) {
            const double lost = lost_by(fill, std::span(fills).subspan(i + 1));
            units = is_flat(lost, fill.units) ? 0.0 : lost;
            const double users = (fill.units - units) / fill.units;
            const Answer<InstrumentGrid> grid = venue().grid(fill.symbol);
            if (grid ||
                grid.error().sense != LiveError::Sense::refused) {  // else it was paid for in other money
                state().run->others_cash -= (toward(fill.side, fill.units * fill.price) + fill.fee) * users;
            }
            if (units == 0.0) continue;
        }
        add(fill, units);
    }
}

// What a fill has taken from the run, given those after it. A process that is told of it late has to go by what was held
// then: the run may have turned its position round since.
double LiveWallet::lost_by(const VenueFill& fill, std::span<const VenueFill> later) const {
    double own = flow_->own(fill.symbol), held = flow_->held(fill.symbol);
    for (const VenueFill& other : later) {
        if (other.symbol == fill.symbol) held -= toward(other.side, other.units);
    }
    for (const LiveOrder& order : state().orders) {
        if (order.symbol != fill.symbol || !flow_->is_own(order) || OrderFlow::sent_at(order) <= fill.time)
            continue;
        own -= toward(order.side, order.untold().units);
        held -= toward(order.side, order.untold().units);
    }
    const double left = std::fmax(toward(fill.side, -held), 0.0);
    return std::clamp(toward(fill.side, -own) - left, 0.0, fill.units);
}

void LiveWallet::add(const VenueFill& fill, double units) {
    state().orders.push_back({.symbol = fill.symbol,
                              .side = fill.side,
                              .kind = state().run ? OrderKind::liquidation : OrderKind::market,
                              .units = units,
                              .asked = units,
                              .is_of_run = state().run.has_value(),
                              .id = state().next_id.take(),
                              .client_id = fill.fill_id,
                              .is_known = true,
                              .is_over = true,
                              .traded = {units, units * fill.price, fill.fee * units / fill.units}});
}

// Coins can leave an account without a trade, the venue may have closed a position, and what was bought on paper has never
// been there. The run is told as of a sale, which brings it nothing.
void LiveWallet::drop_what_is_gone() {
    const bool has_nothing = std::exchange(is_from_paper_, false);
    for (const auto& [symbol, units] : owned().held()) {
        const double held = has_nothing ? 0.0 : std::copysign(1.0, units) * flow_->held(symbol);
        const double missing = std::fabs(units) - std::fmax(held, 0.0);
        const Answer<InstrumentGrid> grid = venue().grid(symbol);
        const bool is_unknown = venue().asset_of(symbol).empty();  // and so is what is held of it
        if (missing <= 0.0 || is_unknown || is_flat(grid ? grid->lots(missing) : missing)) continue;
        flow_->log.add(
            LiveError{fill("the account lacks {} {} of the {} that the run owned: it goes on without them",
                           missing, symbol.str(), units),
                      LiveError::Sense::refused});
        const Side side = units > 0.0 ? Side::sell : Side::buy;
        const double price = flow_->price_of(symbol);
        add({.symbol = symbol, .side = side, .units = missing, .price = price}, missing);
        if (traits_.is_spot) state().run->own.cash -= missing * price;
    }
}

// --- by its own orders ------------------------------------------------------------------------------------

std::vector<Fill> LiveWallet::tell() {
    std::vector<Fill> told;
    if (!state().run && venue().is_interrupted()) return told;  // nobody will see what this call gives
    // What the market has no more for now is sold by a later call, which no longer knows the order.
    for (const auto& [symbol, wish] : unfinished_exits(false)) {
        if (!state().wishes.find(symbol)) state().wishes[symbol] = wish;
    }
    join_exits();
    // A stop is for what a market order has left, and so it is told after that.
    std::ranges::stable_sort(state().orders, {}, &LiveOrder::rests);
    // An order that never arrived waits for its wish: it is ordered anew once the account can be read.
    const auto is_wished = [&](const LiveOrder& order) {
        const Wish* wish = state().wishes.find(order.symbol);
        return wish && wish->id == order.id && !order.is_known;
    };
    for (LiveOrder& order : state().orders) {
        if (!flow_->is_own(order) || is_wished(order)) continue;
        if (std::optional<Fill> fill = tell(order)) told.push_back(std::move(*fill));
    }
    std::erase_if(state().orders, [&](const LiveOrder& order) {
        return order.is_over && order.untold().units <= 0 && !is_wished(order);
    });
    return told;
}

// Orders that were sent for what an earlier one has left are told together with it.
void LiveWallet::join_exits() {
    std::vector<LiveOrder>& orders = state().orders;
    for (std::size_t i = 0; i < orders.size(); ++i) {
        const auto goes_on = [&](const LiveOrder& later) {
            return later.id == orders[i].id && later.side == orders[i].side && later.is_over &&
                   !later.rests() && flow_->is_own(later);
        };
        const auto later =
            std::find_if(orders.begin() + static_cast<std::ptrdiff_t>(i) + 1, orders.end(), goes_on);
        if (!orders[i].is_over || !flow_->is_own(orders[i]) || later == orders.end()) continue;
        later->traded = later->traded + orders[i].traded;
        later->told = later->told + orders[i].told;
        later->asked = std::fmax(later->asked, orders[i].asked);
        later->kind = orders[i].kind;
        orders.erase(orders.begin() + static_cast<std::ptrdiff_t>(i--));
    }
}

// How many units a run is told of. What is left can be too little to be sold, or an order have nothing else to sell; and
// one that buys takes along what was left before.
double LiveWallet::count(const LiveOrder& order, const Traded& part) {
    LiveRun& run = *state().run;
    const double held = run.own.position(order.symbol);
    const bool sells = toward(order.side, held) < 0.0 && !order.rests();
    if (part.units <= 0.0 && !sells) return 0.0;
    const double rest = flow_->is_sellable(order.symbol, held) ? 0.0 : held;
    const double before = std::exchange(run.remainders[order.symbol], rest);
    const double units = part.units + toward(order.side, before - rest);
    return is_flat(units) ? 0.0 : units;
}

// A market order is told once, when it is over: whoever waits for it need not know about its parts.
std::optional<Fill> LiveWallet::tell(LiveOrder& order) {
    if (!order.rests() && !order.is_over) return std::nullopt;
    const Traded part = order.untold();
    const double price = part.units > 0.0 ? part.cost / part.units : flow_->price_of(order.symbol);
    const bool takes_profit =
        order.take_profit && std::fabs(price - *order.take_profit) < std::fabs(price - order.price);
    // A leg closes whole lots of what it was for.
    const bool is_done = order.is_leg() && order.is_over && is_near(order.units, order.traded.units);
    const double unsold = is_done ? std::fmax(order.asked - order.units, 0.0) : 0.0;
    Fill fill{order.symbol,
              order.side,
              part.units,
              price,
              takes_profit ? OrderKind::take_profit : order.kind,
              takes_profit ? order.take_profit_id : order.id,
              part.fee,
              order.rests() ? part.units + unsold : std::fmax(order.asked, part.units)};
    order.told = order.traded;
    if (state().run) {
        if (part.units > 0.0) state().run->own.apply(fill);
        fill.units = count(order, part);
        fill.requested_units = std::fmax(fill.requested_units, fill.units);
    }
    if (fill.units > 0.0) return fill;
    const bool has_failed = order.is_over && !(order.rests() && order.is_known);
    if (has_failed) flow_->log.add(Rejection{order.id, order.symbol, WalletError::venue_failure, order.kind});
    return std::nullopt;
}

}  // namespace torvex
