#include "live/live_wallet.h"

#include <algorithm>
#include <set>

#include "live/holdings.h"
#include "live/legs.h"
#include "wallet/saved_amounts.h"
#include "wallet/target.h"

namespace torvex {

LiveWallet::LiveWallet(std::unique_ptr<VenueBackend> venue)
    : traits_(venue->traits()), flow_(std::make_shared<OrderFlow>(std::move(venue))) {}

// --- the account ------------------------------------------------------------------------------------------

Units LiveWallet::position(const Symbol& symbol) const {
    if (!state().run) return {symbol, flow_->held(symbol)};
    const double* remainder = state().run->remainders.find(symbol);
    return {symbol, state().run->own.position(symbol) - (remainder ? *remainder : 0.0)};
}

Units LiveWallet::awaited(const Symbol& symbol) const {
    const Wish* wish = wishes_.find(symbol);
    if (!wish) return position(symbol);
    const Means means{funds(), equity(), flow_->own(symbol)};
    return {symbol, target_of(wish->side, wish->size, flow_->price_of(symbol), means)};
}

double LiveWallet::funds() const {
    const double free = flow_->account().funds;
    return state().run && traits_.is_spot ? std::fmin(free, owned_by_run(*flow_).cash) : free;
}

std::optional<double> LiveWallet::price(const Symbol& symbol) const {
    const double* fed = state().prices.find(symbol);
    return fed ? std::optional(*fed) : std::nullopt;
}

std::vector<Units> LiveWallet::positions() const {
    if (state().run) {
        std::vector<Units> held = state().run->own.held();
        std::erase_if(held, [&](Units& own) { return is_flat((own = position(own.symbol)).units); });
        return held;
    }
    std::set<Symbol> symbols;
    for (const auto& [symbol, price] : state().prices) symbols.insert(symbol);
    if (!traits_.is_spot) {
        for (const auto& [name, holding] : flow_->account().holdings) symbols.insert(Symbol(name));
    }
    std::vector<Units> positions;
    std::set<std::string> assets;  // which several symbols can trade, though there is only one balance
    for (const Symbol& symbol : symbols) {
        const Units held = position(symbol);
        if (!is_flat(held.units) && assets.insert(venue().asset_of(symbol)).second) positions.push_back(held);
    }
    return positions;
}

double LiveWallet::equity() const {
    const auto price_of = [&](const Symbol& symbol) { return flow_->price_of(symbol); };
    if (state().run) return state().run->own.equity(price_of) - state().run->drawn;
    const auto value = [&](const Units& held) { return held.units * flow_->price_of(held.symbol); };
    return marked_sum(flow_->account().cash, positions() | std::views::transform(value));
}

std::optional<double> LiveWallet::leverage(const Symbol& symbol) const {
    const auto& leverage = flow_->account().leverage;
    const auto known = leverage.find(symbol.str());
    return known == leverage.end() ? std::nullopt : std::optional(known->second);
}

// Nobody is lent money who has not asked for more than he has.
Ceiling LiveWallet::ceiling(const Symbol& symbol, const Size& size) const {
    if (traits_.is_spot) return {1.0};
    const double most = leverage(symbol).value_or(std::numeric_limits<double>::infinity());
    return {size.is_share_of_account() ? std::clamp(std::fabs(size.number), 1.0, std::fmax(most, 1.0)) : most};
}

// --- bars -------------------------------------------------------------------------------------------------

std::vector<Fill> LiveWallet::advance(std::span<const SymbolBar> bars) {
    wishes_.forget_targets();
    for (const auto& [symbol, bar] : bars) {
        if (std::isfinite(bar.close)) state().prices[symbol] = bar.close;
    }
    if (!wishes_.is_watching()) flow_->wait_for_turn();
    return poll_fills();
}

std::vector<Fill> LiveWallet::poll_fills() {
    flow_->settle_all();
    if (!flow_->is_read() || !flow_->is_current()) {
        if (const Answer<void> read = refresh_account(); !read) flow_->log.add(read.error());
    }
    if (flow_->is_read()) {
        const SymbolTable<Wish> due = wishes_.is_watching() ? SymbolTable<Wish>() : wishes_.take_due(false);
        if (!due.empty()) (void)market_orders().send(due);
        drop_who_has_left(*flow_);
        keep_all_guarded(*flow_);
    }
    return tell_fills(*flow_, wishes_);
}

// --- market orders ----------------------------------------------------------------------------------------

Submission LiveWallet::set_position(const Units& target) {
    return market_orders().ask(target.symbol, target.units < 0.0 ? Side::sell : Side::buy,
                               Size::units(target.units));
}

Submission LiveWallet::set(const Symbol& symbol, Side side, Size size) {
    const std::optional<double> price = this->price(symbol);
    if (price && *price > 0.0) return market_orders().ask(symbol, side, size);
    const WalletError error = price ? WalletError::non_positive_price : WalletError::no_price;
    return flow_->log.refuse(state().next_id.take(), symbol, OrderKind::market, error);
}

Refusable LiveWallet::cancel_market(const Symbol& symbol) {
    wishes_.cancel(symbol);
    return {};
}

void LiveWallet::send_orders() {
    const bool sends = !wishes_.is_watching();
    wishes_.end_gathering();
    if (!sends) return;
    const std::vector<Symbol> held_back = wishes_.symbols();
    const SymbolTable<Wish> due = wishes_.take_due(true);
    if (!due.empty()) (void)market_orders().send(due);
    if (!flow_->is_read()) return;
    // Guards that came with them have waited for this, whatever has become of the orders.
    for (const Symbol& symbol : held_back) keep_guarded(*flow_, symbol);
}

// A position that stays open stays guarded.
std::vector<Fill> LiveWallet::settle_position(const Symbol& symbol, double target) {
    (void)cancel_limit(symbol);
    (void)set_position({symbol, target});
    return poll_fills();
}

// All together, and the account is read once after that: some venues answer a few requests a minute.
std::vector<Fill> LiveWallet::flatten() {
    wishes_.drop_all();
    std::set<Symbol> limited;
    for (const LiveOrder& order : state().orders) {
        if (flow_->is_own(order) && order.kind == OrderKind::limit) limited.insert(order.symbol);
    }
    for (const Symbol& symbol : limited) (void)cancel_limit(symbol);
    SymbolTable<Wish> exits;
    for (const Units& held : positions()) exits[held.symbol] = {.id = state().next_id.take()};
    if (exits.empty()) return {};
    (void)market_orders().send(exits);
    std::vector<Fill> filled = poll_fills();
    wishes_.turn_down_all();  // a run that goes on orders them anew, but this one has ended by then
    return filled;
}

double LiveWallet::units_of(const Size& size, const Symbol& symbol, double price) const {
    return torvex::units_of(size, price, {funds(), equity(), flow_->own(symbol)});
}

Answer<InstrumentGrid> LiveWallet::prepare(const Symbol& symbol) {
    if (const Answer<void> read = ensure_read(*flow_); !read) return std::unexpected(read.error());
    return flow_->settled_grid(symbol);
}

// --- runs -------------------------------------------------------------------------------------------------

void LiveWallet::begin_run(std::span<const Units> owned) {
    wishes_.forget_targets();
    wishes_.set_watching(false);
    flow_->log.take_rejections();
    if (!flow_->is_read()) {
        if (const Answer<void> read = refresh_account(); !read) flow_->log.add(read.error());
    }
    if (state().run) return;  // it goes on
    LiveRun run;
    if (!traits_.is_spot) {
        // The user's swaps have cost no money, though they count as if they had.
        for (const auto& [name, holding] : flow_->account().holdings) {
            run.others_cash -= holding.units * holding.price.value_or(0.0);
        }
    }
    run.own.cash = flow_->account().cash - run.others_cash;
    for (const auto& [symbol, units] : owned) run.own.positions[symbol].move(units);
    if (!owned.empty()) {  // though no order of this account has filled it
        run.is_from_paper = true;
        flow_->forget_reading();
    }
    state().run = std::move(run);
    flow_->renew_mark();
}

void LiveWallet::end_run() {
    wishes_.end_gathering();
    wishes_.set_watching(false);
    if (!state().run) return;
    wishes_.drop_all();
    std::set<Symbol> symbols;
    for (const Units& held : state().run->own.held()) symbols.insert(held.symbol);
    for (const LiveOrder& order : state().orders) {
        if (flow_->is_own(order)) symbols.insert(order.symbol);
    }
    std::vector<LiveHolding>& left = state().user.holdings;
    for (const Symbol& symbol : symbols) {
        for (LiveHolding holding : state().run->holdings) {
            if (holding.symbol != symbol || holding.guards.is_empty()) continue;
            holding.mark = state().mark;
            left.push_back(std::move(holding));
        }
        const Guards* guards = state().run->guards.find(symbol);
        const double units = flow_->own(symbol);
        if (!is_flat(units)) {
            left.push_back({.mark = state().mark,
                            .symbol = symbol,
                            .units = units,
                            .guards = guards ? *guards : Guards()});
        }
    }
    state().run.reset();
    for (LiveOrder& order : state().orders) order.is_of_run = false;
    flow_->renew_mark();
}

Json LiveWallet::snapshot_state() const { return save(flow_->state_to_save()); }

// Older states have no user: `guards` are those of whoever traded then, and the others his.
static Status load_older_guards(const Json& saved, LiveState& state) {
    Status status = load(saved["guards"], state.trader().guards);
    if (status && state.run) status = load(saved["users_guards"], state.user.guards);
    if (status && is_written(saved, "left")) status = load(saved["left"], state.user.holdings);
    return status;
}

Status LiveWallet::restore_state(const Json& saved) {
    if (!is_written(saved, "mark") || !is_written(saved, "orders")) return {};
    LiveState state;
    Status status = load(saved, state);
    if (status && !is_written(saved, "user")) status = load_older_guards(saved, state);
    if (status) status = check_amounts(saved);
    if (!status) return within("wallet: ", std::move(status));
    if (Status own = flow_->check_owner(state); !own) return own;
    flow_->restore(std::move(state));
    return {};
}

}  // namespace torvex
