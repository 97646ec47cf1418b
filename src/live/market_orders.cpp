#include <algorithm>

#include "live/legs.h"
#include "live/live_wallet.h"

namespace torvex {

using Sense = LiveError::Sense;

// --- what all submissions share ---------------------------------------------------------------------------

Submission LiveWallet::refuse(OrderId id, const Symbol& symbol, OrderKind kind, WalletError error) {
    flow_->log.add(Rejection{id, symbol, error, kind});
    return std::unexpected(error);
}

Submission LiveWallet::fail(OrderId id, const Symbol& symbol, OrderKind kind, const LiveError& error) {
    flow_->log.add(error);
    return refuse(id, symbol, kind, WalletError::venue_failure);
}

Answer<void> LiveWallet::look() {
    // A run decides by what it was told on this bar: to read anew would have it act on something else.
    if (!state().run && (!is_read_ || !flow_->is_current())) return refresh_account();
    if (is_read_) return {};
    return decode_error("nothing is ordered, because the account could not be read on this bar",
                        Sense::unclear);
}

Answer<InstrumentGrid> LiveWallet::prepare(const Symbol& symbol) {
    if (const Answer<void> read = look(); !read) return std::unexpected(read.error());
    if (!flow_->settle(symbol)) {
        return decode_error(
            fill("nothing is ordered in {} until it is known what became of the last order", symbol.str()),
            Sense::unclear);
    }
    return venue().grid(symbol);
}

double LiveWallet::units_of(const Size& size, const Symbol& symbol, double price) const {
    return torvex::units_of(size, price, {funds(), equity(), flow_->own(symbol)});
}

// --- one order --------------------------------------------------------------------------------------------

// Whether an order can go beside what the account holds already.
Answer<void> LiveWallet::check_conflicts(const Symbol& symbol, double held, double target) const {
    const double others = flow_->held(symbol) - held;
    if (!traits_.is_spot && !is_flat(others, held) && others * target < 0.0) {
        return decode_error(
            fill("the account holds the other side of {}, and its venue nets the two", symbol.str()));
    }
    // Whoever set this target does not know yet that a stop has traded since.
    const auto has_sprung = [&](const LiveOrder& order) {
        return order.symbol == symbol && flow_->is_own(order) && order.is_leg() && order.untold().units > 0.0;
    };
    if (state().run && !only_shrinks(held, target) && std::ranges::any_of(state().orders, has_sprung))
        return decode_error(fill("a stop or a take-profit of {} has traded meanwhile", symbol.str()));
    return {};
}

std::unexpected<LiveError> LiveWallet::below_least(const Symbol& symbol) {
    return decode_error(fill("an order of {} is below what its venue trades", symbol.str()));
}

bool LiveWallet::exceeds_target(const Symbol& symbol) const {
    const double* target = targets_.find(symbol);
    if (!target) return false;
    const double held = flow_->own(symbol), asked = held * *target > 0.0 ? std::fabs(*target) : 0.0;
    const double excess = std::fmax(std::fabs(held) - asked, 0.0);
    const Answer<InstrumentGrid> grid = venue().grid(symbol);
    return !grid || !grid->is_too_small(grid->lots(excess), flow_->price_of(symbol));
}

Answer<void> LiveWallet::trade(const Claim& claim, std::optional<OrderId> ends_guards) {
    const Symbol& symbol = claim.symbol;
    const double target = targets_[symbol] = claim.target;
    const Answer<InstrumentGrid> grid = prepare(symbol);
    if (!grid) return std::unexpected(grid.error());

    // Stops hold the coins that are to be sold, and one that rests on would sell what is bought next. So does a limit
    // that sells more than will be left.
    double held = flow_->own(symbol);
    const double kept = target * held > 0.0 ? std::fabs(target) : 0.0;
    const auto is_in_the_way = [&](const LiveOrder& order) {
        // The children that stay go on being guarded, but for what the order itself closes.
        const OwnedPart* part = state().run && order.is_leg() ? flow_->part_of(order) : nullptr;
        if (part && !part->is_leaving && order.id != claim.id && order.left() <= std::fabs(part->units))
            return false;
        const bool closes = order.kind == OrderKind::limit && toward(order.side, held) < 0.0;
        return order.is_leg() || (closes && order.left() - kept > kFlat);
    };
    const bool sells = std::fabs(target) < std::fabs(held) || target * held < 0.0;
    if (sells && !withdraw_all(*flow_, symbol, is_in_the_way))
        return decode_error(fill("the resting orders of {} can't be taken back", symbol.str()), Sense::unclear);
    held = flow_->own(symbol);
    if (Answer<void> fits = check_conflicts(symbol, held, target); !fits) return fits;

    const bool shrinks = only_shrinks(held, target);
    double units = std::fabs(target - held);
    const double missing = flow_->missing(symbol), there = flow_->held(symbol) - missing;
    if (!is_flat(missing) && !shrinks) {
        return decode_error(
            fill("{} {} of the account can't be found: nothing is bought until that is looked for once more",
                 missing, symbol.str()),
            Sense::unclear);
    }
    // The user may have sold some of it.
    const double sellable = is_flat(there) ? missing : there;
    if (shrinks) units = std::fmin(units, std::fmax(std::copysign(1.0, held) * sellable, 0.0));
    units = grid->lots(units);
    bool is_refused = false;
    const double price = flow_->price_of(symbol);
    if (!grid->is_too_small(units, price > 0.0 ? price : std::numeric_limits<double>::infinity())) {
        const Answer<void> placed = flow_->place({.symbol = symbol,
                                                  .side = target > held ? Side::buy : Side::sell,
                                                  .units = units,
                                                  .asked = grid->lots(std::fabs(claim.asked - held)),
                                                  .reduces = shrinks && !traits_.is_spot,
                                                  .is_of_run = state().run.has_value(),
                                                  .id = claim.id});
        if (!placed) {
            keep_guarded(*flow_, symbol);
            return placed;
        }
    } else if (state().run && is_flat(target) && !is_flat(held) && !is_flat(position(symbol).units)) {
        // There is nothing to send, but whoever wants to be out is told that he is.
        state().orders.push_back({.symbol = symbol,
                                  .side = held > 0.0 ? Side::sell : Side::buy,
                                  .is_of_run = true,
                                  .id = claim.id,
                                  .is_known = true,
                                  .is_over = true});
    } else if (state().run && !is_flat(claim.asked - held)) {
        is_refused = units > 0.0 || is_flat(held);  // else there is a part of a lot too much or too little
    }

    if (state().run && !exceeds_target(symbol)) size_last_part(symbol);
    // Earlier guards were for a position that is gone, or that is not to be guarded any more.
    const double left = flow_->own(symbol);
    const bool is_gone = !is_flat(held) && (is_flat(left) || left * held < 0),
               are_ended = ends_guards && !exceeds_target(symbol);
    const OrderId last = are_ended ? *ends_guards : claim.id;
    if (Guards* guards = state().guards.find(symbol); guards && (is_gone || are_ended)) {
        guards->drop([&](OrderId guard) { return guard <= last; });
    }
    keep_guarded(*flow_, symbol);
    if (is_refused) return below_least(symbol);
    return {};
}

// --- at once ----------------------------------------------------------------------------------------------

// A position that stays open stays guarded.
std::vector<Fill> LiveWallet::settle_position(const Symbol& symbol, double target) {
    (void)cancel_limit(symbol);
    (void)set_position({symbol, target});
    return poll_fills();
}

std::vector<Fill> LiveWallet::flatten() {
    std::vector<Fill> filled;
    state().wishes.clear();
    for (const Units& held : positions()) {
        std::ranges::copy(settle_position(held.symbol, 0.0), std::back_inserter(filled));
    }
    // A run that goes on orders them anew, but this one has ended by then.
    for (const auto& [symbol, wish] : state().wishes) {
        (void)refuse(wish.id, symbol, OrderKind::market, WalletError::venue_failure);
    }
    return filled;
}

}  // namespace torvex
