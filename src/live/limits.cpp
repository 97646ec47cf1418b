#include <algorithm>

#include "live/checks.h"
#include "live/legs.h"
#include "live/live_wallet.h"
#include "wallet/target.h"

namespace torvex {
namespace {

bool is_limit(const LiveOrder& order) { return order.kind == OrderKind::limit; }
std::unexpected<LiveError> in_the_way(const Symbol& symbol) {
    return decode_error(fill("the resting orders of {} can't be taken back", symbol.str()));
}

}  // namespace

Submission LiveWallet::set_limit(const Symbol& symbol, Side side, Size size, double limit) {
    const OrderId id = state().next_id.take();
    const auto fail = [&](const LiveError& error) {
        return flow_->log.fail(id, symbol, OrderKind::limit, error);
    };
    if (!(limit > 0.0) || !std::isfinite(limit)) {
        return fail(decode_error(fill("limit price must be positive, got {}", limit)).error());
    }
    if (!std::isfinite(size.number))
        return flow_->log.refuse(id, symbol, OrderKind::limit, WalletError::non_finite_quantity);
    if (wishes_.is_settled_next(symbol)) return id;
    const Answer<InstrumentGrid> grid = prepare(symbol);
    if (!grid) return fail(grid.error());

    const double target = target_of(side, size, limit, {funds(), equity(), flow_->own(symbol)});
    const double held = flow_->own(symbol), price = grid->on_tick(limit);
    if (!(price > 0.0)) return fail(decode_error(fill("a limit of {} is less than a tick", limit)).error());
    if (const Answer<void> fits = check_conflicts(*flow_, symbol, held, target); !fits)
        return fail(fits.error());
    const Side direction = target > held ? Side::buy : Side::sell;
    double units = std::fabs(target - held);
    if (traits_.is_spot && direction == Side::sell) units = std::fmin(units, std::fmax(held, 0.0));
    units = grid->lots(units);
    if (grid->is_too_small(units, price)) {
        // An earlier one was for another position, and would still trade.
        if (!withdraw_all(*flow_, symbol, is_limit)) return fail(in_the_way(symbol).error());
        keep_guarded(*flow_, symbol);
        if (traits_.is_spot && target < -kFlat && is_flat(held)) {
            flow_->log.add(cant_be_short(symbol));
            return flow_->log.refuse(id, symbol, OrderKind::limit, WalletError::unsupported);
        }
        return is_too_little(*grid, held, target, price) ? fail(below_least(symbol, *grid, price).error())
                                                         : Submission(id);
    }

    const auto same = std::ranges::find_if(state().orders, [&](const LiveOrder& order) {
        return order.symbol == symbol && flow_->is_own(order) && is_limit(order) && !order.is_over &&
               order.side == direction && is_flat(order.price - price, price) &&
               is_flat(order.left() - units, units);
    });
    if (same != state().orders.end()) return same->id;
    const bool closes = toward(direction, held) < 0.0, frees = closes && rests_once(*flow_, symbol);
    if (!withdraw_all(*flow_, symbol,
                      [&](const LiveOrder& order) { return is_limit(order) || (frees && order.is_leg()); })) {
        return fail(in_the_way(symbol).error());
    }
    const Answer<void> placed = flow_->own(symbol) == held
                                    ? flow_->place({.symbol = symbol,
                                                    .side = direction,
                                                    .kind = OrderKind::limit,
                                                    .units = units,
                                                    .asked = units,
                                                    .price = price,
                                                    .reduces = !traits_.is_spot && only_shrinks(held, target),
                                                    .id = id})
                                    : decode_error("an order that it replaces has traded meanwhile");
    keep_guarded(*flow_, symbol);
    return placed ? Submission(id) : fail(placed.error());
}

Refusable LiveWallet::cancel_limit(const Symbol& symbol) {
    if (withdraw_all(*flow_, symbol, is_limit)) return {};
    return std::unexpected(WalletError::venue_failure);
}

Refusable LiveWallet::cancel(OrderId id) {
    wishes_.drop(id);
    std::optional<Symbol> guarded;
    const auto drop = [&](const Symbol& symbol, Guards& guards) {
        for (std::optional<Guard>* guard : guards.both()) {
            if (!*guard || (*guard)->id != id) continue;
            guard->reset();
            guarded = symbol;
        }
    };
    for (auto& [symbol, guards] : flow_->trader().guards) drop(symbol, guards);
    if (!state().run) {
        for (LiveHolding& left : state().user.holdings) drop(left.symbol, left.guards);
    }
    if (guarded) {
        keep_guarded(*flow_, *guarded);
        const bool rests = std::ranges::any_of(state().orders, [&](const LiveOrder& order) {
            return order.id == id && flow_->is_own(order) && !order.is_over;
        });
        if (!rests) return {};
        return std::unexpected(WalletError::venue_failure);
    }
    const auto order = std::ranges::find(state().orders, id, &LiveOrder::id);
    if (order == state().orders.end() || !flow_->is_own(*order) ||
        flow_->withdraw(std::string(order->client_id)))
        return {};
    return std::unexpected(WalletError::venue_failure);
}

}  // namespace torvex
