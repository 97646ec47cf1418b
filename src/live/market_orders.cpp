#include "live/market_orders.h"

#include <algorithm>

#include "live/budget.h"
#include "live/checks.h"
#include "live/fills.h"
#include "live/holdings.h"
#include "live/legs.h"

namespace torvex {

using Sense = LiveError::Sense;

// --- what is asked for ------------------------------------------------------------------------------------

Submission MarketOrders::ask(const Symbol& symbol, Side side, Size size) {
    const auto& gathering = wishes_.gathering();
    const Wish wish{.id = flow_.state.next_id.take(),
                    .side = side,
                    .size = size,
                    .is_fitted = gathering && gathering->is_fitted,
                    .is_gathered = gathering.has_value()};
    if (!std::isfinite(size.number))
        return flow_.log.refuse(wish.id, symbol, OrderKind::market, WalletError::non_finite_quantity);
    if (wishes_.is_refused())
        return flow_.log.refuse(wish.id, symbol, OrderKind::market, WalletError::venue_failure);
    // A rule may work out more than there is, and gets all of it. By hand it is a mistake.
    const bool lends_nothing = !flow_.state.run && flow_.venue().traits().is_spot && size.is_share_of_account();
    if (const auto fault = lends_nothing ? fault_of_share(std::fabs(size.number)) : std::nullopt)
        return flow_.log.fail(wish.id, symbol, OrderKind::market, decode_error(*fault).error());
    wishes_.drop(symbol);
    if (wishes_.is_settled_next(symbol)) return wish.id;
    if (gathering && !wish.is_fitted && size.number != 0.0 && is_flat(flow_.own(symbol))) {
        if (flow_.venue().traits().is_spot && toward(side, size.number) < 0.0)
            return flow_.log.refuse(wish.id, symbol, OrderKind::market, WalletError::unsupported);
        if (const Answer<void> checked = check_entry(symbol, wish); !checked)
            return flow_.log.fail(wish.id, symbol, OrderKind::market, checked.error());
    }
    if (gathering) return wishes_.gather(symbol, wish);
    SymbolTable<Wish> alone;
    alone[symbol] = wish;
    return send(alone);
}

// Who wants two things together wants neither where one of them can't be had: what is known of that is said before anything
// goes out.
Answer<void> MarketOrders::check_entry(const Symbol& symbol, const Wish& wish) const {
    const Answer<InstrumentGrid> grid = flow_.venue().grid(symbol);
    if (!grid) return grid.error().sense == Sense::refused ? std::unexpected(grid.error()) : Answer<void>();
    const double price = flow_.price_of(symbol);
    const Means means{account_.funds(), account_.equity(), flow_.own(symbol)};
    const double units = std::fabs(units_of(wish.size, price, means));
    if (price > 0.0 && grid->is_too_small(grid->lots(units), price)) return below_least(symbol, *grid, price);
    return {};
}

// By hand nobody looks after an order, so whoever asks for too little is told at once. But whoever leaves several positions one
// after the other must not be stopped by the crumbs of the first: what it has left is only named.
void MarketOrders::refuse_what_never_trades(std::vector<Claim>& claims) {
    for (Claim& claim : claims) {
        const Answer<InstrumentGrid> grid = flow_.venue().grid(claim.symbol);
        if (claim.refusal || !grid || !is_too_little(*grid, claim.held, claim.asked, claim.price)) continue;
        flow_.log.add(below_least(claim.symbol, *grid, claim.price).error());
        if (!claim.only_shrinks()) claim.refusal = WalletError::venue_failure;
    }
}

void MarketOrders::refuse_what_was_fed_wrong(std::vector<Claim>& purchases, const Marks& prices) {
    for (Claim& claim : purchases) {
        const double* fed = flow_.state.prices.find(claim.symbol);
        const Answer<void> is_right =
            fed ? check_price(claim.symbol, *fed, prices(claim.symbol)) : Answer<void>();
        if (claim.refusal || is_right) continue;
        flow_.log.add(is_right.error());
        claim.refusal = WalletError::venue_failure;
    }
}

// --- all of one bar ---------------------------------------------------------------------------------------

Submission MarketOrders::send(const SymbolTable<Wish>& wishes) {
    Submission answer;
    if (const Answer<void> read = ensure_read(flow_); !read) {
        for (const auto& [symbol, wish] : wishes) answer = give_up(symbol, wish, read.error());
        return answer;
    }
    const Marks prices = prices_now(flow_, owned_now(flow_, account_), wishes);
    std::vector<Claim> claims = Budget{flow_, account_, prices}.claims_of(wishes);
    if (!flow_.state.run) refuse_what_never_trades(claims);
    const auto growing = std::ranges::find_if_not(claims, &Claim::only_shrinks);
    std::vector<Claim> purchases(growing, claims.end());
    claims.erase(growing, claims.end());
    for (const Claim& claim : claims) {
        answer = claim.refusal ? flow_.log.refuse(claim.id, claim.symbol, OrderKind::market, *claim.refusal)
                               : carry_out(claim, *wishes.find(claim.symbol));
    }

    refuse_what_was_fed_wrong(purchases, prices);
    Budget{flow_, account_, prices}.fit(purchases);  // with what those before them have brought in
    const bool waits = is_room_due();
    const double room = 1.0 + flow_.venue().traits().purchase_room;
    for (const Claim& claim : purchases) {
        const Wish& wish = *wishes.find(claim.symbol);
        const bool falls_short = std::fabs(claim.change()) * room * room < std::fabs(claim.asked - claim.held);
        if (waits && falls_short) {
            wishes_.keep(claim.symbol, wish, false);
            answer = wish.id;
        } else if (claim.refusal) {
            answer = flow_.log.refuse(claim.id, claim.symbol, OrderKind::market, *claim.refusal);
        } else {
            answer = carry_out(claim, wish);
        }
    }
    for (const auto& [symbol, wish] : wishes) {
        const auto order = std::ranges::find(flow_.state.orders, wish.id, &LiveOrder::id);
        if (order == flow_.state.orders.end()) drop_what_was_not_bought(flow_, symbol);
    }
    return answer;
}

// What an order before others is to make room for waits until it has done so.
bool MarketOrders::is_room_due() const {
    const auto is_under_way = [&](const LiveOrder& order) {
        return flow_.is_own(order) && !order.rests() && !order.is_over;
    };
    return flow_.state.run && (!wishes_.is_empty() || std::ranges::any_of(flow_.state.orders, is_under_way));
}

Submission MarketOrders::carry_out(const Claim& claim, const Wish& wish) {
    const Answer<void> sent = trade(claim, wish);
    if (!sent) return give_up(claim.symbol, wish, sent.error());
    const auto order = std::ranges::find(flow_.state.orders, claim.id, &LiveOrder::id);
    const bool may_be_lost = order != flow_.state.orders.end() && !order->is_known;
    if (flow_.state.run && may_be_lost) wishes_.keep(claim.symbol, wish, true);
    return claim.id;
}

// By hand, whoever has ordered is told, and can order again himself.
Submission MarketOrders::give_up(const Symbol& symbol, const Wish& wish, const LiveError& error) {
    if (!flow_.state.run || error.sense == Sense::refused)
        return flow_.log.fail(wish.id, symbol, OrderKind::market, error);
    flow_.log.add(error);
    wishes_.keep(symbol, wish, false);
    return wish.id;
}

// --- one order --------------------------------------------------------------------------------------------

Answer<void> MarketOrders::trade(const Claim& claim, const Wish& wish) {
    const Symbol& symbol = claim.symbol;
    wishes_.set_target(symbol, claim.target);
    const Answer<InstrumentGrid> grid = flow_.settled_grid(symbol);
    if (!grid) return std::unexpected(grid.error());
    if (!make_way(claim, *grid))
        return decode_error(fill("the resting orders of {} can't be taken back", symbol.str()), Sense::unclear);
    const double held = flow_.own(symbol), price = flow_.price_of(symbol);
    const Answer<double> tradable = units_to_trade(claim, held);
    if (!tradable) return std::unexpected(tradable.error());

    const double units = grid->lots(*tradable);
    Answer<void> placed;
    if (!grid->is_too_small(units, price > 0.0 ? price : std::numeric_limits<double>::infinity())) {
        placed = flow_.place({.symbol = symbol,
                              .side = claim.target > held ? Side::buy : Side::sell,
                              .units = units,
                              .asked = grid->lots(std::fabs(claim.asked - held)),
                              .reduces = only_shrinks(held, claim.target) && !flow_.venue().traits().is_spot,
                              .id = claim.id});
        if (placed) {
            if (flow_.state.run)
                flow_.state.run->aims[symbol] = {claim.target, OrderFlow::sent_at(flow_.state.orders.back())};
            end_guards(claim, held, wish.ends_guards);
        } else {
            drop_what_was_not_bought(flow_, symbol);
        }
    } else {
        placed = leave_unsent(claim, wish, *grid, held, units);
        end_guards(claim, held, wish.ends_guards);
    }
    keep_guarded(flow_, symbol);
    return placed;
}

// Stops hold the coins that are to be sold, and one that rests on would sell what is bought next, or what a
// sibling takes over from its owner. So does a limit that sells more than will be left.
bool MarketOrders::make_way(const Claim& claim, const InstrumentGrid& grid) {
    const auto& [symbol, target] = std::tie(claim.symbol, claim.target);
    const double held = flow_.own(symbol), kept = target * held > 0.0 ? std::fabs(target) : 0.0;
    // The children that stay go on being guarded, but for what the order itself closes. Several orders can guard one of them.
    const auto left_together = [&](const LiveOrder& leg) {
        double left = 0.0;
        for (const LiveOrder& order : flow_.state.orders) {
            const bool guards_the_same = order.symbol == symbol && order.id == leg.id && order.kind == leg.kind;
            if (guards_the_same && flow_.is_own(order)) left += order.left();
        }
        return left;
    };
    const auto guards_sibling = [&](const LiveOrder& order) {
        const LiveHolding* holding = flow_.state.run && order.is_leg() ? flow_.holding_of(order) : nullptr;
        return holding && !holding->is_leaving && order.id != claim.id &&
               grid.lots(left_together(order) - std::fabs(holding->units)) <= kFlat;
    };
    const bool only_grows = std::fabs(target) >= std::fabs(held) && target * held >= 0.0;
    if (only_grows) {
        const bool has_children = flow_.state.run && has_holdings(flow_, symbol);
        return withdraw_all(flow_, symbol, [&](const LiveOrder& order) {
            return has_children && order.is_leg() && !guards_sibling(order);
        });
    }
    double guarded = 0.0;
    for (const LiveOrder& order : flow_.state.orders) {
        if (order.symbol == symbol && flow_.is_own(order) && guards_sibling(order)) guarded += order.left();
    }
    const bool are_coins_free =
        !rests_once(flow_, symbol) || guarded + grid.lots(std::fabs(target - held)) <= std::fabs(held) + kFlat;
    return withdraw_all(flow_, symbol, [&](const LiveOrder& order) {
        if (order.is_leg()) return !are_coins_free || !guards_sibling(order);
        const bool closes = order.kind == OrderKind::limit && toward(order.side, held) < 0.0;
        return closes && order.left() - kept > kFlat;
    });
}

// What an order for a target comes to. Of what the run owns, the user may have sold some.
Answer<double> MarketOrders::units_to_trade(const Claim& claim, double held) const {
    const Symbol& symbol = claim.symbol;
    if (const Answer<void> fits = check_conflicts(flow_, symbol, held, claim.target); !fits)
        return std::unexpected(fits.error());
    const double units = std::fabs(claim.target - held), missing = flow_.missing(symbol),
                 there = flow_.held(symbol) - missing;
    if (only_shrinks(held, claim.target)) {
        const double sellable = is_flat(there) ? missing : there;
        return std::fmin(units, std::fmax(std::copysign(1.0, held) * sellable, 0.0));
    }
    if (is_flat(missing)) return units;
    return decode_error(
        fill("{} {} of the account can't be found: nothing is bought until that is looked for once more",
             missing, symbol.str()),
        Sense::unclear);
}

// What is too little for an order. Whoever waits for one has to be answered all the same.
Answer<void> MarketOrders::leave_unsent(const Claim& claim, const Wish& wish, const InstrumentGrid& grid,
                                        double held, double units) {
    if (!flow_.state.run) return {};
    const bool is_exit =
        is_flat(claim.target) && !is_flat(held) && !is_flat(account_.position(claim.symbol).units);
    if (is_exit || wish.is_fitted) {
        // A run is out then. Where the children of a portfolio all but cancel out, those who stay hold a little more or less.
        add_empty_order(claim, only_shrinks(held, claim.target) ? 0.0 : std::fabs(claim.target - held));
        return {};
    }
    return is_meant(held, claim.asked, units) ? below_least(claim.symbol, grid, claim.price) : Answer<void>();
}

void MarketOrders::add_empty_order(const Claim& claim, double asked) {
    flow_.state.orders.push_back({.symbol = claim.symbol,
                                  .side = claim.target < claim.held ? Side::sell : Side::buy,
                                  .asked = asked,
                                  .is_of_run = true,
                                  .id = claim.id,
                                  .is_known = true,
                                  .is_over = true});
}

// Earlier guards were for a position that is gone, or that is not to be guarded any more.
void MarketOrders::end_guards(const Claim& claim, double held_before, std::optional<OrderId> last_to_end) {
    const bool is_exceeded = wishes_.is_exceeded(claim.symbol);
    if (!is_exceeded) size_last_holding(flow_, claim.symbol);
    const double left = flow_.own(claim.symbol);
    const bool is_gone = !is_flat(held_before) && (is_flat(left) || left * held_before < 0),
               are_ended = last_to_end && !is_exceeded;
    const OrderId last = are_ended ? *last_to_end : claim.id;
    if (Guards* guards = flow_.trader().guards.find(claim.symbol); guards && (is_gone || are_ended)) {
        guards->drop([&](OrderId guard) { return guard <= last; });
    }
}

}  // namespace torvex
