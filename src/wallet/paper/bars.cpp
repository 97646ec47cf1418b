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

void fill_market_orders(Desk& desk, std::span<const Fed> fed, std::vector<Fill>& filled) {
    Account& account = desk.account;
    if (account.pending.empty()) return;
    const auto open_of = [&](const Symbol& symbol) { return account.price(symbol, Mark::open); };
    const double whole = account.equity(Mark::open);
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const std::optional<Pending> order = account.pending.take(*symbol);
        if (!order) continue;
        const double open = quote->bar.open, equity = desk.equity_for(order->id(), whole, open_of);
        const double target = desk.target_of(*order, *symbol, open, equity);
        const auto* sized = std::get_if<SizedOrder>(&*order);
        const double beside = desk.beside(*symbol, order->id(), order->holdings());
        queue.push_back({!(target <= account.position(*symbol)),
                         {*symbol, OrderKind::market, order->id(), open, target, beside},
                         sized ? sized->size : Size::units(target)});
    }
    sort_by_turn(queue);
    for (const Due& due : queue) {
        execute(desk, due.order, Mark::open, due.size.is_share_of_account(), filled);
    }
}

void fill_protective_legs(Desk& desk, std::span<const Fed> fed, std::vector<Fill>& filled) {
    Account& account = desk.account;
    if (account.protective.empty()) return;
    const auto close_of = [&](const Symbol& symbol) { return account.price(symbol); };
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const Protective* legs = account.protective.find(*symbol);
        if (!legs) continue;
        const auto fired = legs->fired(quote->bar, desk.guarded(*symbol));
        if (!fired) continue;
        const double beside = account.position(*symbol) - fired->position;
        queue.push_back({fired->position < 0.0,
                         {*symbol, fired->kind, fired->leg.id, fired->price, 0.0, beside},
                         fired->leg.size});
    }
    sort_by_turn(queue);
    for (Due& due : queue) {
        Execution& order = due.order;
        const double guarded = account.position(order.symbol) - order.beside;
        const double equity = desk.equity_for(order.id, account.equity(), close_of);
        const double units = desk.units_of(due.size, order.symbol, order.beside, order.price, equity);
        // A leg takes off what it guards at most.
        const double left = guarded - std::copysign(std::fmin(units, std::fabs(guarded)), guarded);
        order.target = order.beside + left;
        execute(desk, due.order, Mark::close, false, filled);
    }
}

void fill_limits(Desk& desk, std::span<const Fed> fed, std::vector<Fill>& filled) {
    Account& account = desk.account;
    if (account.limits.empty()) return;
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const RestingLimit* limit = account.limits.find(*symbol);
        if (!limit) continue;
        const bool buys = limit->side == Side::buy;
        const auto price = price_at_level(limit->limit, buys ? Reached::falling : Reached::rising, quote->bar);
        if (!price) continue;
        const double beside = desk.beside(*symbol, limit->id, limit->holdings);
        queue.push_back(
            {buys, {*symbol, OrderKind::limit, limit->id, *price, 0.0, beside}, limit->size, limit->side});
        account.limits.erase(*symbol);
    }
    sort_by_turn(queue);
    for (Due& due : queue) {
        const Symbol& symbol = due.order.symbol;
        const double price = due.order.price;
        const double beside = due.order.beside;
        const auto price_of = [&](const Symbol& other) {
            return other == symbol ? price : account.price(other);
        };
        const double equity = desk.equity_for(due.order.id, account.equity_at(symbol, price), price_of);
        const double units = desk.units_of(due.size, symbol, beside, price, equity);
        due.order.target = beside + toward(due.side, units);
        execute(desk, due.order, Mark::close, due.size.is_share_of_account(), filled);
    }
}

// Whether the equity falls below its share of the exposure at the worst price that the last bars reached.
bool breaches_maintenance(const Desk& desk) {
    const Account& account = desk.account;
    if (!desk.settings.maintenance_margin || account.positions.empty()) return false;
    const auto worst_value = [&](const auto& held) {
        const Quote* quote = account.bars.find(held.first);
        if (!quote) return 0.0;
        return held.second * (held.second >= 0.0 ? quote->bar.low : quote->bar.high);
    };
    const auto worst_gross = [&](const auto& held) { return std::fabs(worst_value(held)); };
    const double gross = marked_sum(0.0, account.positions | std::views::transform(worst_gross));
    const double equity = marked_sum(account.funds, account.positions | std::views::transform(worst_value));
    return gross > 0.0 && equity < *desk.settings.maintenance_margin * gross;
}

// A liquidation closes the user's holdings as well. The run is given its own part of the fill, if it has any.
void split_liquidation(Desk& desk, std::vector<Fill>& filled) {
    Fill& fill = filled.back();
    const double held = desk.aside->units(fill.symbol), own = -fill.signed_units() - held;
    const auto part = [&](double position) {
        Fill closing = fill;
        closing.side = position > 0.0 ? Side::sell : Side::buy;
        closing.units = closing.requested_units = std::fabs(position);
        closing.commission *= std::fabs(position) / (std::fabs(held) + std::fabs(own));
        return closing;
    };
    if (is_flat(held)) return;
    desk.put_aside(part(held));
    is_flat(own) ? filled.pop_back() : void(fill = part(own));
}

void liquidate(Desk& desk, std::vector<Fill>& filled) {
    Account& account = desk.account;
    for (const Symbol& symbol : account.closing_order(account.positions)) {
        if (!account.bars.find(symbol)) continue;
        const OrderId id = account.next_id.take();
        const std::size_t before = filled.size();
        execute(desk, {symbol, OrderKind::liquidation, id, account.price(symbol), 0.0}, Mark::close, false,
                filled);
        if (desk.aside && filled.size() > before) split_liquidation(desk, filled);
    }
    account.drop_all_orders();
}

}  // namespace

void PaperWallet::observe(const Symbol& symbol, const Atom& atom) {
    holding_costs_.observe(desk_, symbol, atom);
}

void PaperWallet::store(std::span<const SymbolBar> bars) {
    // An infinite price is a missing one: it is saved as null, and would make the account infinitely rich.
    const auto finite = [](double value) { return std::isfinite(value) ? value : std::nan(""); };
    Account& account = desk_.account;
    fed_.clear();
    for (const auto& [symbol, fed] : bars) {
        Quote& quote = account.bars[symbol];
        if (quote.bar_number != account.bar_number) {
            quote.close_before = quote.bar.close;
            quote.bar_number = account.bar_number;
            fed_.push_back({&symbol, &quote});
        }
        quote.bar = {finite(fed.open), finite(fed.high), finite(fed.low), finite(fed.close),
                     finite(fed.volume)};
    }
}

std::vector<Fill> PaperWallet::advance(std::span<const SymbolBar> bars) {
    std::vector<Fill> filled;
    store(bars);
    holding_costs_.charge(desk_, fed_);
    fill_market_orders(desk_, fed_, filled);
    fill_protective_legs(desk_, fed_, filled);
    fill_limits(desk_, fed_, filled);
    if (breaches_maintenance(desk_)) liquidate(desk_, filled);
    ++desk_.account.bar_number;
    return filled;
}

}  // namespace torvex
