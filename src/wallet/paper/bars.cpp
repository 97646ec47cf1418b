#include <algorithm>

#include "wallet/paper/fills.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {
namespace {

// An order whose turn has come on the bar being fed.
struct Due {
    bool buys;
    Execution order;
    Size size;
    Side side = Side::buy;
};

void sort_by_turn(std::vector<Due>& queue) {
    std::ranges::stable_sort(queue, {}, [](const Due& due) { return Turn{due.buys, due.order.id}; });
}

void fill_market_orders(Books& books, std::span<const Fed> fed, std::vector<Order>& filled) {
    Account& account = books.account;
    if (account.pending.empty()) return;
    const double equity = account.equity(Mark::open);
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const std::optional<Pending> order = account.pending.take(*symbol);
        if (!order) continue;
        const double open = quote->bar.open, target = books.target_of(*order, *symbol, open, equity);
        const auto* sized = std::get_if<SizedOrder>(&*order);
        queue.push_back({!(target <= account.position(*symbol)),
                         {*symbol, OrderKind::market, order->id(), open, target},
                         sized ? sized->size : Size::units(target)});
    }
    sort_by_turn(queue);
    for (const Due& due : queue) {
        execute(books, due.order, Mark::open, due.size.is_share_of_account(), filled);
    }
}

void fill_protective_legs(Books& books, std::span<const Fed> fed, std::vector<Order>& filled) {
    Account& account = books.account;
    if (account.protective.empty()) return;
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const Protective* legs = account.protective.find(*symbol);
        const double position = account.position(*symbol);
        if (!legs || std::fabs(position) <= kFlat) continue;
        const auto fired = legs->fired(position > 0.0, quote->bar);
        if (!fired) continue;
        queue.push_back(
            {position < 0.0, {*symbol, fired->kind, fired->leg.id, fired->price, 0.0}, fired->leg.size});
    }
    sort_by_turn(queue);
    for (Due& due : queue) {
        const double position = account.position(due.order.symbol);
        const double units = books.units_of(due.size, due.order.price, account.equity(), position);
        // A leg takes off what it guards at most.
        due.order.target = position - std::copysign(std::fmin(units, std::fabs(position)), position);
        execute(books, due.order, Mark::close, false, filled);
    }
}

void fill_limits(Books& books, std::span<const Fed> fed, std::vector<Order>& filled) {
    Account& account = books.account;
    if (account.limits.empty()) return;
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const RestingLimit* limit = account.limits.find(*symbol);
        if (!limit) continue;
        const bool buys = limit->side == Side::buy;
        const auto price = price_at_level(limit->limit, buys ? Reached::falling : Reached::rising, quote->bar);
        if (!price) continue;
        queue.push_back({buys, {*symbol, OrderKind::limit, limit->id, *price, 0.0}, limit->size, limit->side});
        account.limits.erase(*symbol);
    }
    sort_by_turn(queue);
    for (Due& due : queue) {
        const Symbol& symbol = due.order.symbol;
        const double price = due.order.price;
        const double units =
            books.units_of(due.size, price, account.equity_at(symbol, price), account.position(symbol));
        due.order.target = toward(due.side, units);
        execute(books, due.order, Mark::close, due.size.is_share_of_account(), filled);
    }
}

// Whether the equity falls below its share of the exposure at the worst price that the last bars reached.
bool breaches_maintenance(const Books& books) {
    const Account& account = books.account;
    if (!books.settings.maintenance_margin || account.positions.empty()) return false;
    const auto worst_value = [&](const auto& held) {
        const Quote* quote = account.bars.find(held.first);
        if (!quote) return 0.0;
        return held.second * (held.second >= 0.0 ? quote->bar.low : quote->bar.high);
    };
    const auto worst_gross = [&](const auto& held) { return std::fabs(worst_value(held)); };
    const double gross = marked_sum(0.0, account.positions | std::views::transform(worst_gross));
    const double equity = marked_sum(account.funds, account.positions | std::views::transform(worst_value));
    return gross > 0.0 && equity < *books.settings.maintenance_margin * gross;
}

void liquidate(Books& books, std::vector<Order>& filled) {
    Account& account = books.account;
    for (const Symbol& symbol : account.closing_order()) {
        if (!account.bars.find(symbol)) continue;
        const OrderId id = account.next_id.take();
        execute(books, {symbol, OrderKind::liquidation, id, account.price(symbol), 0.0}, Mark::close, false,
                filled);
    }
    account.drop_all_orders();
}

}  // namespace

void PaperWallet::observe(const Symbol& symbol, const Atom& atom) {
    holding_costs_.observe(books_, symbol, atom);
}

void PaperWallet::store(std::span<const SymbolBar> bars) {
    // An infinite price is a missing one: it is saved as null, and would make the account infinitely rich.
    const auto finite = [](double value) { return std::isfinite(value) ? value : std::nan(""); };
    Account& account = books_.account;
    fed_.clear();
    for (const auto& [symbol, fed] : bars) {
        const Candle bar{finite(fed.open), finite(fed.high), finite(fed.low), finite(fed.close),
                         finite(fed.volume)};
        Quote& quote = account.bars[symbol];
        if (quote.bar_number != account.bar_number) {
            quote = {bar, quote.bar.close, account.bar_number};
            fed_.push_back({&symbol, &quote});
        } else {
            quote.bar = bar;
        }
    }
}

std::vector<Order> PaperWallet::advance(std::span<const SymbolBar> bars) {
    std::vector<Order> filled;
    store(bars);
    holding_costs_.charge(books_, fed_);
    fill_market_orders(books_, fed_, filled);
    fill_protective_legs(books_, fed_, filled);
    fill_limits(books_, fed_, filled);
    if (breaches_maintenance(books_)) liquidate(books_, filled);
    ++books_.account.bar_number;
    return filled;
}

}  // namespace torvex
