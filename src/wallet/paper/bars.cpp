#include <algorithm>

#include "wallet/opening.h"
#include "wallet/paper/fills.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {
namespace {

// An order whose turn has come on the bar being fed.
struct Due {
    Execution order;
    Size size;
    Side side = Side::buy;
    bool is_fitted = size.is_share_of_account();  // to what the account can carry, and not refused whole
};

void sort_by_turn(std::vector<Due>& queue) {
    if (queue.size() < 2) return;  // to sort takes memory, whatever there is
    std::ranges::stable_sort(queue, {}, [](const Due& due) {
        const Execution& order = due.order;
        return Turn(order.held, order.target, order.id);
    });
}

// The orders of owners that cancelled each other out have none on the account. At the open they may come to something.
void order_for_owners(Desk& desk, const SymbolTable<OwnersTarget>& targets) {
    for (const auto& [symbol, owners] : targets) {
        if (owners.order || owners.units == desk.own(symbol)) continue;
        desk.account.pending[symbol].emplace<TargetOrder>(owners.units, desk.account.next_id.take());
    }
}

// Takes the market orders of the symbols that are fed, each with what it comes to at the open.
std::vector<Due> take_market_orders(Desk& desk, std::span<const Fed> fed,
                                    const SymbolTable<OwnersTarget>* targets) {
    Account& account = desk.account;
    const auto open_of = account.prices(Mark::open);
    // Of the account and of the run that is on: most orders are for a share of it.
    const double equity = account.equity(open_of),
                 own = account.run ? desk.equity_for(account.next_id, open_of) : equity;
    // Each owner has been fitted to what is his already. Only what the user holds beside them can leave them less.
    const bool has_user = account.run && !account.run->others.empty();
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        std::optional<Pending> order = account.pending.take(*symbol);
        if (!order) continue;
        const OwnersTarget* owners = targets ? targets->find(*symbol) : nullptr;
        const OrderId id = order->id();
        const double open = quote->bar.open, held = desk.held(*symbol, id, order->holdings());
        const bool is_of_owners = owners && owners->order.value_or(id) == id;
        const double target =
            is_of_owners ? owners->units : desk.target_of(*order, held, open, desk.is_users(id) ? equity : own);
        const auto* sized = std::get_if<SizedOrder>(&*order);
        const Execution execution{*symbol, OrderKind::market, id, open, held, target};
        Due& due = queue.emplace_back(execution, sized ? sized->size : Size::units(target));
        if (!is_of_owners) continue;
        due.is_fitted = due.order.keeps_held = has_user;
        due.order.is_carried = !has_user;
    }
    return queue;
}

void fill_market_orders(Desk& desk, std::span<const Fed> fed, const SymbolTable<OwnersTarget>* targets,
                        std::vector<Fill>& filled) {
    Account& account = desk.account;
    if (account.pending.empty() && (!targets || targets->empty())) return;
    if (targets) order_for_owners(desk, *targets);
    std::vector<Due> queue = take_market_orders(desk, fed, targets);
    sort_by_turn(queue);
    Exposure exposure(account, Mark::open);
    // The first half of an order that turns a position round only ends it, and so makes room before anything grows. An
    // order for units may be refused whole, and leaves what is held.
    const auto make_room = [&](const Due& due, double share) {
        const double held = due.order.held, whole = account.position(due.order.symbol);
        const bool ends_first = held * due.order.target < 0.0 && due.is_fitted;
        if (queue.size() < 2 || !ends_first) return;
        const double open = opening(account.bars.find(due.order.symbol)->bar);
        if (!is_price(open)) return;
        exposure.leave(share * open * (std::fabs(whole) - std::fabs(whole - held)));
    };
    for (const Due& due : queue) make_room(due, 1.0);
    for (Due& due : queue) {
        make_room(due, -1.0);
        execute(desk, std::move(due.order), exposure, due.is_fitted, filled);
    }
}

using Holdings = std::optional<std::span<GuardedHolding>>;

void fill_protective_orders(Desk& desk, std::span<const Fed> fed, const Holdings& holdings, Exposure& exposure,
                            std::vector<Fill>& filled) {
    Account& account = desk.account;
    if (account.protective.empty() && (!holdings || holdings->empty())) return;
    std::vector<Due> queue;
    const auto add = [&](const Symbol& symbol, const Fired& fired, OrderId id, Size size) {
        queue.push_back({{symbol, fired.kind, id, fired.price, fired.position, 0.0}, size});
    };
    for (const auto& [symbol, quote] : fed) {
        const ProtectiveOrders* legs = account.protective.find(*symbol);
        if (!legs) continue;
        ProtectiveOrders others;
        if (holdings) {
            others = *legs;
            others.drop(desk.is_own());
            legs = &others;
        }
        if (const auto fired = torvex::fired(*legs, quote->bar, desk.guarded(*symbol))) {
            const ProtectiveOrder& order = *legs->of(fired->kind);
            add(*symbol, *fired, order.id, order.size);
        }
    }
    for (GuardedHolding& holding : holdings.value_or(std::span<GuardedHolding>())) {
        const Quote* quote = account.bars.find(holding.symbol);
        if (!quote || quote->bar_number != account.bar_number) continue;
        if (const auto fired = torvex::fired(holding, quote->bar))
            add(holding.symbol, *fired, *(holding.order = account.next_id.take()),
                Size::position_fraction(1.0));
    }
    sort_by_turn(queue);
    for (auto& [order, size, side, is_fitted] : queue) {
        const double equity = desk.equity_for(order.id, account.prices());
        const double units = desk.units_of(size, order.id, order.held, order.price, equity);
        // It takes off what it guards at most.
        order.target = order.held - std::copysign(std::fmin(units, std::fabs(order.held)), order.held);
        execute(desk, std::move(order), exposure, false, filled);
    }
}

void fill_limits(Desk& desk, std::span<const Fed> fed, Exposure& exposure, std::vector<Fill>& filled) {
    Account& account = desk.account;
    if (account.limits.empty()) return;
    const auto target_of = [&](const Due& due) {
        const auto& [symbol, kind, id, price, held, target, keeps_held, is_carried] = due.order;
        const auto price_of = [&](const Symbol& other) {
            return other == symbol ? price : account.price(other);
        };
        const double equity = desk.equity_for(id, price_of);
        return desk.target_of(SizedOrder{due.side, due.size, id, {}}, held, price, equity);
    };
    std::vector<Due> queue;
    for (const auto& [symbol, quote] : fed) {
        const RestingLimit* limit = account.limits.find(*symbol);
        if (!limit) continue;
        const Reached reached = limit->side == Side::buy ? Reached::falling : Reached::rising;
        const auto price = price_at_level(limit->limit, reached, quote->bar);
        if (!price) continue;
        const double held = desk.held(*symbol, limit->id, limit->holdings);
        Due due{{*symbol, OrderKind::limit, limit->id, *price, held, 0.0}, limit->size, limit->side};
        due.order.target = target_of(due);
        queue.push_back(std::move(due));
        account.limits.erase(*symbol);
    }
    sort_by_turn(queue);
    for (Due& due : queue) {
        due.order.target = target_of(due);  // those before it have left other means
        execute(desk, std::move(due.order), exposure, due.size.is_share_of_account(), filled);
    }
}

// What a symbol is worth at the end of a bar that has no close.
double last_price(const Quote& quote) {
    for (const double price : {quote.close_before, opening(quote.bar), quote.bar.low, quote.bar.high}) {
        if (is_price(price)) return price;
    }
    return std::nan("");
}

// Whether the equity falls below its share of the exposure at the worst price that the bar reached. What it lacks is worth
// its last close: an earlier low has been tested already.
bool breaches_maintenance(const Desk& desk) {
    const Account& account = desk.account;
    if (!desk.settings.maintenance_margin || account.positions.empty()) return false;
    const auto worst_value = [&](const auto& held) {
        const Quote* quote = account.bars.find(held.first);
        if (!quote) return 0.0;
        const double worst = held.second >= 0.0 ? quote->bar.low : quote->bar.high;
        const bool has_worst = quote->bar_number == account.bar_number && std::isfinite(worst);
        return held.second * (has_worst ? worst : quote->bar.close);
    };
    const auto worst_gross = [&](const auto& held) { return std::fabs(worst_value(held)); };
    const double gross = marked_sum(0.0, account.positions | std::views::transform(worst_gross));
    const double equity = marked_sum(account.funds, account.positions | std::views::transform(worst_value));
    return gross > 0.0 && equity < *desk.settings.maintenance_margin * gross;
}

void liquidate(Desk& desk, std::vector<Fill>& filled) {
    Account& account = desk.account;
    Exposure exposure(account, Mark::close);
    for (const Symbol& symbol : account.closing_order(account.held())) {
        if (!account.bars.find(symbol)) continue;
        const OrderId id = account.next_id.take();
        const double held = account.position(symbol), close = account.closing_price(symbol);
        execute(desk, {symbol, OrderKind::liquidation, id, close, held, 0.0}, exposure, false, filled);
    }
    account.drop_all_orders();
}

}  // namespace

void PaperWallet::observe(const Symbol& symbol, const Atom& atom) {
    holding_costs_.observe(desk_, symbol, atom);
}

void PaperWallet::store(std::span<const SymbolBar> bars) {
    // An infinite price is a missing one: it would make the account infinitely rich.
    const auto finite = [](double value) { return std::isfinite(value) ? value : std::nan(""); };
    Account& account = desk_.account;
    passing_from_ = nullptr;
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
        if (std::isnan(quote.bar.close)) quote.bar.close = last_price(quote);
    }
}

bool PaperWallet::can_pass(const BarsAhead& bars) {
    if (passing_from_) return true;
    const Account& account = desk_.account;
    const bool has_user = account.run && !account.run->others.empty();
    const bool pays_interest = account.funds < 0.0 && settings().margin_rate != 0.0;
    if (pays_interest || settings().maintenance_margin || has_user) return false;
    passing_.clear();
    for (const auto& [symbol, units] : account.positions) {
        const std::span<const Candle> candles = bars.candles_of(symbol);
        if (candles.empty() || !std::holds_alternative<NoCarry>(desk_.costs_of(symbol).carry)) return false;
        passing_.push_back({&symbol, desk_.own(symbol), candles.data()});
    }
    passing_from_ = bars.data();
    return true;
}

void PaperWallet::add_worth_after(const BarsAhead& bars, std::vector<double>& worth) {
    const Account& account = desk_.account;
    if (!account.pending.empty() || !account.limits.empty() || !can_pass(bars)) return;

    const std::size_t first = bars.data() - passing_from_;
    std::size_t quiet = bars.size();
    for (const Passing& held : passing_) {
        const ProtectiveOrders* legs = account.protective.find(*held.symbol);
        if (!legs) continue;
        const std::span candles(held.candles + first, quiet);
        const Guarded guarded = desk_.guarded(*held.symbol);
        const auto is_closed = [&](const Candle& bar) { return fired(*legs, bar, guarded).has_value(); };
        quiet = std::ranges::find_if(candles, is_closed) - candles.begin();
    }
    const double cash = desk_.funds_for(account.next_id);
    if (passing_.empty() && cash > 0.0) return void(worth.insert(worth.end(), quiet, cash));
    const std::size_t told = worth.size();
    worth.resize(told + quiet);
    for (std::size_t bar = 0; bar < quiet; ++bar) {
        const auto value = [&](const Passing& held) { return held.units * held.candles[first + bar].close; };
        const double equity = passing_.size() == 1 ? marked_sum(cash, value(passing_.front()))
                                                   : marked_sum(cash, passing_ | std::views::transform(value));
        if (!(equity > 0.0)) return worth.resize(told + bar);
        worth[told + bar] = equity;
    }
}

std::vector<Fill> PaperWallet::advance(std::span<const SymbolBar> bars) {
    std::vector<Fill> filled;
    store(bars);
    holding_costs_.charge(desk_, fed_, nullptr);
    fill_market_orders(desk_, fed_, nullptr, filled);
    fill_resting({}, filled);
    return filled;
}

const HoldingCharges& PaperWallet::open_bar(std::span<const SymbolBar> bars) {
    store(bars);
    holding_costs_.charge(desk_, fed_, &charges_);
    return charges_;
}

Deal PaperWallet::deal_at_open(const Symbol& symbol, double units) const {
    const Candle& bar = desk_.account.bars.find(symbol)->bar;
    return Deal::of(desk_.costs_of(symbol), bar.open, units, OrderKind::market, bar);
}

std::vector<Fill> PaperWallet::fill_orders(const SymbolTable<OwnersTarget>& targets) {
    std::vector<Fill> filled;
    fill_market_orders(desk_, fed_, &targets, filled);
    return filled;
}

std::vector<Fill> PaperWallet::finish_bar(std::span<GuardedHolding> holdings) {
    std::vector<Fill> filled;
    fill_resting(holdings, filled);
    return filled;
}

void PaperWallet::fill_resting(const Holdings& holdings, std::vector<Fill>& filled) {
    Exposure exposure(desk_.account, Mark::close);
    fill_protective_orders(desk_, fed_, holdings, exposure, filled);
    fill_limits(desk_, fed_, exposure, filled);
    if (breaches_maintenance(desk_)) liquidate(desk_, filled);
    ++desk_.account.bar_number;
    passing_.reserve(desk_.account.positions.size());  // quiet bars take no memory
}

}  // namespace torvex
