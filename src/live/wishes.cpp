// Positions that are asked for, and how their orders go out. Those of one bar go together: what makes room goes first, and
// what is bought has its part of the money that is there then.
#include <algorithm>

#include "live/budget.h"
#include "live/fills.h"
#include "live/legs.h"
#include "live/live_wallet.h"

namespace torvex {

using Sense = LiveError::Sense;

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
    const Wish wish{.id = state().next_id.take(),
                    .side = side,
                    .size = size,
                    .is_fitted = gathering_ && gathering_->is_fitted,
                    .is_gathered = gathering_.has_value()};
    if (!std::isfinite(size.number))
        return refuse(wish.id, symbol, OrderKind::market, WalletError::non_finite_quantity);
    if (is_watching()) {
        remember(symbol, wish);
        return wish.id;
    }
    state().wishes.erase(symbol);
    if (is_settled_next(symbol)) return wish.id;
    if (gathering_ && !wish.is_fitted && size.number != 0.0 && is_flat(flow_->own(symbol))) {
        if (traits_.is_spot && toward(side, size.number) < 0.0)
            return refuse(wish.id, symbol, OrderKind::market, WalletError::unsupported);
        if (const Answer<void> checked = check_entry(symbol, wish); !checked)
            return fail(wish.id, symbol, OrderKind::market, checked.error());
    }
    SymbolTable<Wish> alone;
    (gathering_ ? state().wishes : alone)[symbol] = wish;
    return gathering_ ? wish.id : send(alone);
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

// Whether a wish only makes the position smaller.
bool LiveWallet::leaves(const Symbol& symbol, const Wish& wish) const {
    return wish.size.kind == Size::Kind::units &&
           only_shrinks(flow_->own(symbol), toward(wish.side, std::fabs(wish.size.number)));
}

// Whoever holds nothing and waits for nothing has nothing to leave.
bool LiveWallet::has_to_leave() const {
    return is_watching_ && (!positions().empty() || !state().wishes.empty());
}

// Of what a strategy asks for on a bar on which it does not trade: what it would have left. The next call that trades does.
void LiveWallet::remember(const Symbol& symbol, Wish wish) {
    const double held = flow_->own(symbol);
    if (toward(wish.side, held) < 0.0) wish.size = Size::units(0.0);
    if (is_flat(held) || !leaves(symbol, wish)) return;
    wish.held = held;
    state().wishes[symbol] = wish;
}

void LiveWallet::stay_out(const Symbol& symbol, Side of_entry) {
    Wish* wish = state().wishes.find(symbol);
    if (!wish || wish->side != of_entry || leaves(symbol, *wish)) return;
    wish->size = Size::units(0.0);
    if (!is_flat(flow_->own(symbol))) return;  // a position that it was to turn round
    (void)refuse(wish->id, symbol, OrderKind::market, WalletError::venue_failure);
    state().wishes.erase(symbol);
}

bool LiveWallet::is_waiting(OrderId order) const {
    return std::ranges::any_of(state().wishes, [&](const auto& wish) { return wish.second.id == order; });
}

void LiveWallet::send_orders() {
    const bool sends = !is_watching();
    gathering_.reset();
    const SymbolTable<Wish> due = sends ? take_due(true) : SymbolTable<Wish>();
    if (due.empty()) return;
    (void)send(due);
    // Guards that came with them have waited for this.
    for (const auto& [symbol, wish] : due) {
        keep_guarded(*flow_, symbol);
    }
}

// The wishes whose orders are to go out now, anew or for the first time. Those that are to make a position larger wait until
// the strategy has spoken: it may not want in any more, or has asked for something else since. And a stop that has traded
// since has answered all wishes but those to be out.
SymbolTable<Wish> LiveWallet::take_due(bool has_spoken) {
    SymbolTable<Wish> due = unfinished_exits(*flow_, true);
    for (auto& [symbol, wish] : std::exchange(state().wishes, {})) {
        if (!wish.held) {
            due[symbol] = wish;
            continue;
        }
        const auto order = std::ranges::find(state().orders, wish.id, &LiveOrder::id);
        if (order != state().orders.end()) {
            if (order->is_known) continue;
            if (!order->is_over) {
                state().wishes[symbol] = wish;
                continue;
            }
            state().orders.erase(order);
            wish.is_sent = false;
        } else if (wish.is_sent) {
            continue;
        }
        if (wish.is_gathered && !has_spoken && !leaves(symbol, wish)) {
            state().wishes[symbol] = wish;
        } else if (is_flat(flow_->own(symbol) - *wish.held, *wish.held) || wish.size == Size::units(0.0)) {
            due[symbol] = wish;
        } else {
            (void)refuse(wish.id, symbol, OrderKind::market, WalletError::venue_failure);
        }
    }
    return due;
}

// --- sending ----------------------------------------------------------------------------------------------

// Gives the answer to the last of them.
Submission LiveWallet::send(const SymbolTable<Wish>& wishes) {
    Submission answer;
    if (const Answer<void> read = look(); !read) {
        for (const auto& [symbol, wish] : wishes) answer = give_up(symbol, wish, read.error());
        return answer;
    }
    const Marks prices = prices_now(*flow_, owned(), wishes);
    std::vector<Claim> claims = Budget{*flow_, *this, prices, owned()}.claims_of(wishes);
    const auto growing = std::ranges::find_if_not(claims, &Claim::only_shrinks);
    std::vector<Claim> purchases(growing, claims.end());
    claims.erase(growing, claims.end());
    for (const Claim& claim : claims) answer = carry_out(claim, *wishes.find(claim.symbol));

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
            answer = stand(claim.symbol, wish, false);
        } else if (claim.refusal) {
            answer = refuse(claim.id, claim.symbol, OrderKind::market, *claim.refusal);
        } else {
            answer = carry_out(claim, wish);
        }
    }
    return answer;
}

Submission LiveWallet::carry_out(const Claim& claim, const Wish& wish) {
    const Answer<void> sent = trade(claim, wish.ends_guards);
    if (!sent) return give_up(claim.symbol, wish, sent.error());
    const auto order = std::ranges::find(state().orders, claim.id, &LiveOrder::id);
    const bool may_be_lost = order != state().orders.end() && !order->is_known;
    return state().run && may_be_lost ? stand(claim.symbol, wish, true) : claim.id;
}

// By hand, whoever has ordered is told, and can order again himself.
Submission LiveWallet::give_up(const Symbol& symbol, const Wish& wish, const LiveError& error) {
    if (!state().run || error.sense == Sense::refused) return fail(wish.id, symbol, OrderKind::market, error);
    flow_->log.add(error);
    return stand(symbol, wish, false);
}

Submission LiveWallet::stand(const Symbol& symbol, Wish wish, bool is_sent) {
    wish.held = flow_->own(symbol);
    wish.is_sent = is_sent;
    state().wishes[symbol] = wish;
    return wish.id;
}

}  // namespace torvex
