#include "live/live_wallet.h"

#include <algorithm>
#include <set>

#include "live/fills.h"
#include "live/legs.h"
#include "wallet/saved_amounts.h"

namespace torvex {

LiveWallet::LiveWallet(std::unique_ptr<VenueBackend> venue)
    : traits_(venue->traits()), flow_(std::make_shared<OrderFlow>(std::move(venue))) {}

// --- the account ------------------------------------------------------------------------------------------

Units LiveWallet::position(const Symbol& symbol) const {
    if (!state().run) return {symbol, flow_->held(symbol)};
    const double* remainder = state().run->remainders.find(symbol);
    return {symbol, state().run->own.position(symbol) - (remainder ? *remainder : 0.0)};
}

Ledger LiveWallet::owned() const {
    if (state().run) return owned_by_run(*flow_);
    Ledger owned{flow_->account().cash};
    for (const auto& [symbol, units] : positions()) owned.positions[symbol].units = units;
    return owned;
}

double LiveWallet::funds() const {
    const double free = flow_->account().funds;
    return state().run && traits_.is_spot ? std::fmin(free, owned().cash) : free;
}

std::optional<double> LiveWallet::price(const Symbol& symbol) const {
    const double* mark = state().marks.find(symbol);
    return mark ? std::optional(*mark) : std::nullopt;
}

std::vector<Units> LiveWallet::positions() const {
    if (state().run) {
        std::vector<Units> held = state().run->own.held();
        std::erase_if(held, [&](Units& own) { return is_flat((own = position(own.symbol)).units); });
        return held;
    }
    std::set<Symbol> symbols;
    for (const auto& [symbol, mark] : state().marks) symbols.insert(symbol);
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

Answer<void> LiveWallet::refresh_account() {
    Answer<void> read = flow_->read();
    is_read_ = read.has_value();
    if (!read) return read;
    add_others_fills(*flow_);
    if (!state().run) return {};
    drop_what_is_gone(*flow_, std::exchange(is_from_paper_, false));
    // What the run was not told of has not moved its cash yet.
    double cash = flow_->account().cash;
    for (const LiveOrder& order : state().orders) {
        if (flow_->is_own(order)) cash += toward(order.side, order.untold().cost) + order.untold().fee;
    }
    LiveRun& run = *state().run;
    if (traits_.is_spot) {
        // Its own orders alone move it. Its user may bring money and take it, as long as that is not the run's.
        run.drawn = std::fmax(run.own.cash - (cash - std::fmin(run.others_cash, 0.0)), 0.0);
    } else {
        run.own.cash = cash - run.others_cash;  // with funding and interest
    }
    return {};
}

// --- bars -------------------------------------------------------------------------------------------------

std::vector<Fill> LiveWallet::advance(std::span<const SymbolBar> bars) {
    wishes_.forget_targets();
    for (const auto& [symbol, bar] : bars) {
        if (std::isfinite(bar.close)) state().marks[symbol] = bar.close;
    }
    return poll_fills();
}

std::vector<Fill> LiveWallet::poll_fills() {
    flow_->settle_all();
    if (!is_read_ || !flow_->is_current()) {
        if (const Answer<void> read = refresh_account(); !read) flow_->log.add(read.error());
    }
    if (is_read_) {
        const SymbolTable<Wish> due = wishes_.is_watching() ? SymbolTable<Wish>() : wishes_.take_due(false);
        if (!due.empty()) (void)send(due);
        drop_left_parts();
        keep_all_guarded(*flow_);
    }
    return tell_fills(*flow_);
}

// --- runs -------------------------------------------------------------------------------------------------

void LiveWallet::begin_run(std::span<const Units> owned) {
    wishes_.forget_targets();
    wishes_.set_watching(false);
    flow_->log.take_rejections();
    if (!is_read_) {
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
        is_from_paper_ = true;
        is_read_ = false;
    }
    state().run = std::move(run);
    state().users_guards = std::exchange(state().guards, {});
    flow_->renew_mark();
}

void LiveWallet::end_run() {
    wishes_.end_gathering();
    wishes_.set_watching(false);
    if (!state().run) return;
    state().wishes.clear();
    is_from_paper_ = false;
    std::set<Symbol> symbols;
    for (const Units& held : state().run->own.held()) symbols.insert(held.symbol);
    for (const LiveOrder& order : state().orders) {
        if (flow_->is_own(order)) symbols.insert(order.symbol);
    }
    for (const Symbol& symbol : symbols) {
        for (OwnedPart part : state().run->parts) {
            if (part.symbol != symbol || part.guards.is_empty()) continue;
            part.mark = state().mark;
            state().left.push_back(std::move(part));
        }
        const Guards* guards = state().guards.find(symbol);
        const double units = flow_->own(symbol);
        if (!is_flat(units)) {
            state().left.push_back({.mark = state().mark,
                                    .symbol = symbol,
                                    .units = units,
                                    .guards = guards ? *guards : Guards()});
        }
    }
    state().guards = std::exchange(state().users_guards, {});
    state().run.reset();
    for (LiveOrder& order : state().orders) order.is_of_run = false;
    flow_->renew_mark();
}

Json LiveWallet::snapshot_state() const { return save(flow_->state_to_save()); }

Status LiveWallet::restore_state(const Json& saved) {
    if (!is_written(saved, "mark") || !is_written(saved, "orders")) return {};
    LiveState state;
    Status status = load(saved, state);
    if (status) status = check_amounts(saved);
    if (!status) return within("wallet: ", std::move(status));
    if (Status own = flow_->check_owner(state); !own) return own;
    flow_->restore(std::move(state));
    is_read_ = false;
    return {};
}

}  // namespace torvex
