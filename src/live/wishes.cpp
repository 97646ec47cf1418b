#include "live/wishes.h"

#include <algorithm>
#include <ranges>

#include "live/fills.h"

namespace torvex {

void Wishes::turn_down(const Symbol& symbol, const Wish& wish) const {
    flow_->log.add(Rejection{wish.id, symbol, WalletError::venue_failure, OrderKind::market});
}

bool Wishes::only_shrinks(const Symbol& symbol, const Wish& wish) const {
    return wish.size.kind == Size::Kind::units &&
           torvex::only_shrinks(flow_->own(symbol), toward(wish.side, std::fabs(wish.size.number)));
}

Submission Wishes::gather(const Symbol& symbol, Wish wish) {
    table()[symbol] = wish;
    return wish.id;
}

void Wishes::keep(const Symbol& symbol, Wish wish, bool is_sent) {
    wish.held = flow_->own(symbol);
    wish.is_sent = is_sent;
    table()[symbol] = wish;
}

void Wishes::cancel(const Symbol& symbol) {
    if (const std::optional<Wish> wish = table().take(symbol)) turn_down(symbol, *wish);
}

std::vector<Symbol> Wishes::symbols() const {
    const auto symbols = std::views::keys(table());
    return {symbols.begin(), symbols.end()};
}

bool Wishes::end_guards(const Symbol& symbol) {
    Wish* wish = table().find(symbol);
    if (wish) wish->ends_guards = flow_->state.next_id.take();
    return wish != nullptr;
}

void Wishes::drop(OrderId id) {
    table().erase_if([&](const Wish& wish) { return wish.id == id; });
}

void Wishes::turn_down_all() const {
    for (const auto& [symbol, wish] : table()) turn_down(symbol, wish);
}

bool Wishes::orders_anew(const LiveOrder& order) const {
    const Wish* wish = table().find(order.symbol);
    return wish && wish->id == order.id && !order.is_known;
}

bool Wishes::has(OrderId id) const {
    return std::ranges::any_of(table(), [&](const auto& wish) { return wish.second.id == id; });
}

// Two processes have ordered for one run, and hold too much by now. The later of them wants what it wanted once more.
void Wishes::insist_on_aims() {
    for (const Symbol& symbol : flow_->take_crowded()) {
        const Aim* aim = flow_->state.run ? flow_->state.run->aims.find(symbol) : nullptr;
        if (!aim || table().find(symbol)) continue;
        const double held = flow_->own(symbol), wanted = aim->units;
        if (!torvex::only_shrinks(held, wanted) || !flow_->is_sellable(symbol, held - wanted)) continue;
        table()[symbol] = {.id = flow_->state.next_id.take(),
                           .side = wanted < 0.0 ? Side::sell : Side::buy,
                           .size = Size::units(wanted)};
    }
}

// Those that are to make a position larger wait until the strategy has spoken: it may not want in any more, or has asked for
// something else since. And a stop that has traded since has answered all wishes but those to be out.
SymbolTable<Wish> Wishes::take_due(bool has_spoken) {
    insist_on_aims();
    SymbolTable<Wish> due = unfinished_exits(*flow_);
    for (auto& [symbol, wish] : std::exchange(table(), {})) {
        if (!wish.held) {
            due[symbol] = wish;
            continue;
        }
        std::vector<LiveOrder>& orders = flow_->state.orders;
        const auto order = std::ranges::find(orders, wish.id, &LiveOrder::id);
        if (order != orders.end()) {
            if (order->is_known) continue;
            if (!order->is_over) {
                table()[symbol] = wish;
                continue;
            }
            orders.erase(order);
            wish.is_sent = false;
        } else if (wish.is_sent) {
            continue;
        }
        const bool stands =
            is_flat(flow_->own(symbol) - *wish.held, *wish.held) || wish.size == Size::units(0.0);
        // Whoever trades alone hears at once that his wish has ended, and speaks by what he has.
        const bool is_to_be_said = stands ? !only_shrinks(symbol, wish) : wish.is_fitted;
        if (wish.is_gathered && !has_spoken && is_to_be_said) {
            table()[symbol] = wish;
        } else if (stands) {
            due[symbol] = wish;
        } else {
            turn_down(symbol, wish);
        }
    }
    return due;
}

bool Wishes::is_exceeded(const Symbol& symbol) const {
    const double* target = targets_.find(symbol);
    if (!target) return false;
    const double held = flow_->own(symbol), asked = held * *target > 0.0 ? std::fabs(*target) : 0.0;
    const double excess = std::fmax(std::fabs(held) - asked, 0.0);
    const Answer<InstrumentGrid> grid = flow_->venue().grid(symbol);
    return !grid || !grid->is_too_small(grid->lots(excess), flow_->price_of(symbol));
}

}  // namespace torvex
