// Positions that are asked for, and how their orders go out. Those of one bar go together: what makes room goes first, and
// what is bought has its part of the money that is there then.
#include <algorithm>

#include "live/budget.h"
#include "live/legs.h"
#include "live/live_wallet.h"

namespace torvex {

using Sense = LiveError::Sense;

namespace {

// Whether somebody wants an order for so many whole lots. Who holds something can have a part of a lot too much or too little,
// and wants none for that.
bool is_meant(double held, double asked, double lots) {
    return !is_flat(asked - held) && (lots > 0.0 || is_flat(held));
}

}  // namespace

// --- what all submissions share ---------------------------------------------------------------------------

Submission LiveWallet::refuse(OrderId id, const Symbol& symbol, OrderKind kind, WalletError error) {
    flow_->log.add(Rejection{id, symbol, error, kind});
    return std::unexpected(error);
}

Submission LiveWallet::fail(OrderId id, const Symbol& symbol, OrderKind kind, const LiveError& error) {
    flow_->log.add(error);
    return refuse(id, symbol, kind, WalletError::venue_failure);
}

Answer<void> LiveWallet::ensure_read() {
    // A run decides by what it was told on this bar: to read anew would have it act on something else.
    if (!state().run && (!is_read_ || !flow_->is_current())) return refresh_account();
    if (is_read_) return {};
    return decode_error("nothing is ordered, because the account could not be read on this bar",
                        Sense::unclear);
}

Answer<InstrumentGrid> LiveWallet::prepare(const Symbol& symbol) {
    if (const Answer<void> read = ensure_read(); !read) return std::unexpected(read.error());
    return settled_grid(symbol);
}

Answer<InstrumentGrid> LiveWallet::settled_grid(const Symbol& symbol) {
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

// --- what is asked for ------------------------------------------------------------------------------------

Submission LiveWallet::set_position(const Units& target) {
    return ask(target.symbol, target.units < 0.0 ? Side::sell : Side::buy, Size::units(target.units));
}

Submission LiveWallet::set(const Symbol& symbol, Side side, Size size) {
    const std::optional<double> price = this->price(symbol);
    if (price && *price > 0.0) return ask(symbol, side, size);
    const WalletError error = price ? WalletError::non_positive_price : WalletError::no_price;
    return refuse(state().next_id.take(), symbol, OrderKind::market, error);
}

Submission LiveWallet::ask(const Symbol& symbol, Side side, Size size) {
    const auto& gathering = wishes_.gathering();
    const Wish wish{.id = state().next_id.take(),
                    .side = side,
                    .size = size,
                    .is_fitted = gathering && gathering->is_fitted,
                    .is_gathered = gathering.has_value()};
    if (!std::isfinite(size.number))
        return refuse(wish.id, symbol, OrderKind::market, WalletError::non_finite_quantity);
    if (wishes_.is_refused()) return refuse(wish.id, symbol, OrderKind::market, WalletError::venue_failure);
    state().wishes.erase(symbol);
    if (wishes_.is_settled_next(symbol)) return wish.id;
    if (gathering && !wish.is_fitted && size.number != 0.0 && is_flat(flow_->own(symbol))) {
        if (traits_.is_spot && toward(side, size.number) < 0.0)
            return refuse(wish.id, symbol, OrderKind::market, WalletError::unsupported);
        if (const Answer<void> checked = check_entry(symbol, wish); !checked)
            return fail(wish.id, symbol, OrderKind::market, checked.error());
    }
    SymbolTable<Wish> alone;
    (gathering ? state().wishes : alone)[symbol] = wish;
    return gathering ? wish.id : send(alone);
}

// Who wants two things together wants neither where one of them can't be had: what is known of that is said before anything
// goes out.
Answer<void> LiveWallet::check_entry(const Symbol& symbol, const Wish& wish) const {
    const Answer<InstrumentGrid> grid = venue().grid(symbol);
    if (!grid) return grid.error().sense == Sense::refused ? std::unexpected(grid.error()) : Answer<void>();
    const double price = flow_->price_of(symbol), units = std::fabs(units_of(wish.size, symbol, price));
    if (price > 0.0 && grid->is_too_small(grid->lots(units), price)) return below_least(symbol);
    return {};
}

std::unexpected<LiveError> LiveWallet::below_least(const Symbol& symbol) {
    return decode_error(fill("an order of {} is below what its venue trades", symbol.str()));
}

// By hand nobody looks after an order, so whoever asks for too little is told at once.
void LiveWallet::refuse_what_never_trades(std::vector<Claim>& claims) {
    for (Claim& claim : claims) {
        const Answer<InstrumentGrid> grid = venue().grid(claim.symbol);
        if (claim.refusal || !grid || !is_too_little(*grid, claim.held, claim.asked, claim.price)) continue;
        flow_->log.add(below_least(claim.symbol).error());
        claim.refusal = WalletError::venue_failure;
    }
}

// Whether an order can't be sent though it is meant.
bool LiveWallet::is_too_little(const InstrumentGrid& grid, double held, double asked, double price) {
    const double units = grid.lots(std::fabs(asked - held));
    return grid.is_too_small(units, price > 0.0 ? price : std::numeric_limits<double>::infinity()) &&
           is_meant(held, asked, units);
}

// --- all of one bar ---------------------------------------------------------------------------------------

void LiveWallet::send_orders() {
    const bool sends = !wishes_.is_watching();
    wishes_.end_gathering();
    const SymbolTable<Wish> due = sends ? wishes_.take_due(true) : SymbolTable<Wish>();
    if (due.empty()) return;
    (void)send(due);
    if (!is_read_) return;
    // Guards that came with them have waited for this.
    for (const auto& [symbol, wish] : due) {
        keep_guarded(*flow_, symbol);
    }
}

// Gives the answer to the last of them.
Submission LiveWallet::send(const SymbolTable<Wish>& wishes) {
    Submission answer;
    if (const Answer<void> read = ensure_read(); !read) {
        for (const auto& [symbol, wish] : wishes) answer = give_up(symbol, wish, read.error());
        return answer;
    }
    const Marks prices = prices_now(*flow_, owned(), wishes);
    std::vector<Claim> claims = Budget{*flow_, *this, prices, owned()}.claims_of(wishes);
    if (!state().run) refuse_what_never_trades(claims);
    const auto growing = std::ranges::find_if_not(claims, &Claim::only_shrinks);
    std::vector<Claim> purchases(growing, claims.end());
    claims.erase(growing, claims.end());
    for (const Claim& claim : claims) {
        answer = claim.refusal ? refuse(claim.id, claim.symbol, OrderKind::market, *claim.refusal)
                               : carry_out(claim, *wishes.find(claim.symbol));
    }

    Budget{*flow_, *this, prices, owned()}.fit(purchases);  // with what those before them have brought in
    // What an order before these is to make room for waits until it has done so.
    const auto is_under_way = [&](const LiveOrder& order) {
        return flow_->is_own(order) && !order.rests() && !order.is_over;
    };
    const bool is_room_due =
        state().run && (!state().wishes.empty() || std::ranges::any_of(state().orders, is_under_way));
    const double room = 1.0 + traits_.purchase_room;
    for (const Claim& claim : purchases) {
        const Wish& wish = *wishes.find(claim.symbol);
        const bool falls_short = std::fabs(claim.change()) * room * room < std::fabs(claim.asked - claim.held);
        if (is_room_due && falls_short) {
            wishes_.keep(claim.symbol, wish, false);
            answer = wish.id;
        } else if (claim.refusal) {
            answer = refuse(claim.id, claim.symbol, OrderKind::market, *claim.refusal);
        } else {
            answer = carry_out(claim, wish);
        }
    }
    return answer;
}

Submission LiveWallet::carry_out(const Claim& claim, const Wish& wish) {
    const Answer<void> sent = trade(claim, wish);
    if (!sent) return give_up(claim.symbol, wish, sent.error());
    const auto order = std::ranges::find(state().orders, claim.id, &LiveOrder::id);
    const bool may_be_lost = order != state().orders.end() && !order->is_known;
    if (state().run && may_be_lost) wishes_.keep(claim.symbol, wish, true);
    return claim.id;
}

// By hand, whoever has ordered is told, and can order again himself.
Submission LiveWallet::give_up(const Symbol& symbol, const Wish& wish, const LiveError& error) {
    if (!state().run || error.sense == Sense::refused) return fail(wish.id, symbol, OrderKind::market, error);
    flow_->log.add(error);
    wishes_.keep(symbol, wish, false);
    return wish.id;
}

// --- one order --------------------------------------------------------------------------------------------

Answer<void> LiveWallet::trade(const Claim& claim, const Wish& wish) {
    const Symbol& symbol = claim.symbol;
    wishes_.set_target(symbol, claim.target);
    const Answer<InstrumentGrid> grid = settled_grid(symbol);
    if (!grid) return std::unexpected(grid.error());
    if (!make_way(claim, *grid))
        return decode_error(fill("the resting orders of {} can't be taken back", symbol.str()), Sense::unclear);
    const double held = flow_->own(symbol), price = flow_->price_of(symbol);
    const Answer<double> tradable = units_to_trade(claim, held);
    if (!tradable) return std::unexpected(tradable.error());

    const double units = grid->lots(*tradable);
    Answer<void> placed;
    if (!grid->is_too_small(units, price > 0.0 ? price : std::numeric_limits<double>::infinity())) {
        placed = flow_->place({.symbol = symbol,
                               .side = claim.target > held ? Side::buy : Side::sell,
                               .units = units,
                               .asked = grid->lots(std::fabs(claim.asked - held)),
                               .reduces = only_shrinks(held, claim.target) && !traits_.is_spot,
                               .is_of_run = state().run.has_value(),
                               .id = claim.id});
        if (placed) end_guards(claim, held, wish.ends_guards);
    } else {
        placed = leave_unsent(claim, wish, held, units);
        end_guards(claim, held, wish.ends_guards);
    }
    keep_guarded(*flow_, symbol);
    return placed;
}

// Stops hold the coins that are to be sold, and one that rests on would sell what is bought next. So does a limit that sells
// more than will be left.
bool LiveWallet::make_way(const Claim& claim, const InstrumentGrid& grid) {
    const auto& [symbol, target] = std::tie(claim.symbol, claim.target);
    const double held = flow_->own(symbol), kept = target * held > 0.0 ? std::fabs(target) : 0.0;
    if (std::fabs(target) >= std::fabs(held) && target * held >= 0.0) return true;
    // The children that stay go on being guarded, but for what the order itself closes.
    const auto guards_sibling = [&](const LiveOrder& order) {
        const OwnedPart* part = state().run && order.is_leg() ? flow_->part_of(order) : nullptr;
        return part && !part->is_leaving && order.id != claim.id && order.left() <= std::fabs(part->units);
    };
    double guarded = 0.0;
    for (const LiveOrder& order : state().orders) {
        if (order.symbol == symbol && flow_->is_own(order) && guards_sibling(order)) guarded += order.left();
    }
    const bool are_coins_free =
        !traits_.is_spot || guarded + grid.lots(std::fabs(target - held)) <= std::fabs(held) + kFlat;
    return withdraw_all(*flow_, symbol, [&](const LiveOrder& order) {
        if (order.is_leg()) return !are_coins_free || !guards_sibling(order);
        const bool closes = order.kind == OrderKind::limit && toward(order.side, held) < 0.0;
        return closes && order.left() - kept > kFlat;
    });
}

// What an order for a target comes to. Of what the run owns, the user may have sold some.
Answer<double> LiveWallet::units_to_trade(const Claim& claim, double held) const {
    const Symbol& symbol = claim.symbol;
    if (const Answer<void> fits = check_conflicts(symbol, held, claim.target); !fits)
        return std::unexpected(fits.error());
    const double units = std::fabs(claim.target - held), missing = flow_->missing(symbol),
                 there = flow_->held(symbol) - missing;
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

// What is too little for an order. Whoever waits for one has to be answered all the same.
Answer<void> LiveWallet::leave_unsent(const Claim& claim, const Wish& wish, double held, double units) {
    if (!state().run) return {};
    const bool is_exit = is_flat(claim.target) && !is_flat(held) && !is_flat(position(claim.symbol).units);
    if (is_exit || wish.is_fitted) {
        // A run is out then. Where the children of a portfolio all but cancel out, those who stay hold a little more or less.
        add_empty_order(claim, only_shrinks(held, claim.target) ? 0.0 : std::fabs(claim.target - held));
        return {};
    }
    return is_meant(held, claim.asked, units) ? below_least(claim.symbol) : Answer<void>();
}

void LiveWallet::add_empty_order(const Claim& claim, double asked) {
    state().orders.push_back({.symbol = claim.symbol,
                              .side = claim.target < claim.held ? Side::sell : Side::buy,
                              .asked = asked,
                              .is_of_run = true,
                              .id = claim.id,
                              .is_known = true,
                              .is_over = true});
}

// Earlier guards were for a position that is gone, or that is not to be guarded any more.
void LiveWallet::end_guards(const Claim& claim, double held_before, std::optional<OrderId> last_to_end) {
    const bool is_exceeded = wishes_.is_exceeded(claim.symbol);
    if (state().run && !is_exceeded) size_last_part(claim.symbol);
    const double left = flow_->own(claim.symbol);
    const bool is_gone = !is_flat(held_before) && (is_flat(left) || left * held_before < 0),
               are_ended = last_to_end && !is_exceeded;
    const OrderId last = are_ended ? *last_to_end : claim.id;
    if (Guards* guards = state().guards.find(claim.symbol); guards && (is_gone || are_ended)) {
        guards->drop([&](OrderId guard) { return guard <= last; });
    }
}

// --- at once ----------------------------------------------------------------------------------------------

// A position that stays open stays guarded.
std::vector<Fill> LiveWallet::settle_position(const Symbol& symbol, double target) {
    (void)cancel_limit(symbol);
    (void)set_position({symbol, target});
    return poll_fills();
}

// All together, and the account is read once after that: some venues answer a few requests a minute.
std::vector<Fill> LiveWallet::flatten() {
    state().wishes.clear();
    SymbolTable<Wish> exits;
    for (const Units& held : positions()) {
        (void)cancel_limit(held.symbol);
        exits[held.symbol] = {.id = state().next_id.take()};
    }
    if (exits.empty()) return {};
    (void)send(exits);
    std::vector<Fill> filled = poll_fills();
    // A run that goes on orders them anew, but this one has ended by then.
    for (const auto& [symbol, wish] : state().wishes) {
        (void)refuse(wish.id, symbol, OrderKind::market, WalletError::venue_failure);
    }
    return filled;
}

}  // namespace torvex
