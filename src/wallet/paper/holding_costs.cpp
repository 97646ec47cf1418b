#include "wallet/paper/holding_costs.h"

#include <algorithm>

#include "wallet/opening.h"
#include "wallet/paper/elapsed.h"

namespace torvex {
namespace {

// What a held symbol owes for, where the last bars lacked it.
template <class T>
using Unpaid = std::optional<SymbolTable<T>>;
template <class T>
const T* find(const Unpaid<T>& unpaid, const Symbol& symbol) {
    return unpaid ? unpaid->find(symbol) : nullptr;
}

// Notes which held symbols the bar lacks, with what after(symbol, earlier) says that they owe now. It has charged the others.
template <class T>
void note(const Account& account, std::span<const Fed> fed, Unpaid<T>& unpaid, auto after) {
    if (fed.size() == account.bars.size() && !unpaid) return;
    Unpaid<T> now;
    for (const auto& [symbol, units] : account.positions) {
        const Quote* quote = account.bars.find(symbol);
        if (!quote || quote->bar_number == account.bar_number) continue;
        const std::optional<T> owed = after(symbol, find(unpaid, symbol));
        if (!owed) continue;
        if (!now) now.emplace();
        (*now)[symbol] = *owed;
    }
    unpaid = std::move(now);
}

}  // namespace

void HoldingCosts::observe(const Desk& desk, const Symbol& symbol, const Atom& atom) {
    bar_time_ = std::max(bar_time_, atom.time);  // symbols can have bars of several cadences
    const auto column = desk.costs_of(symbol).carry.column();
    const OverlayValue* cell = column && atom.overlays ? atom.overlays->get_by_key(*column) : nullptr;
    const double* rate = cell ? std::get_if<double>(cell) : nullptr;
    if (rate && std::isfinite(*rate)) samples_[symbol] = {*rate, desk.account.bar_number};
}

void HoldingCosts::charge(Desk& desk, std::span<const Fed> fed, HoldingCharges* told) {
    Account& account = desk.account;
    double charge = 0.0, users = 0.0;
    if (told) told->rates.clear(), told->interest = 0.0;
    // Who pays for his own part adds it up in the order of the symbols' texts, whatever that of the bar.
    const auto text = [](const Fed& one) { return *one.symbol; };
    std::vector<Fed> sorted;
    if ((told || (account.run && !account.run->others.empty())) && !std::ranges::is_sorted(fed, {}, text)) {
        sorted.assign(fed.begin(), fed.end());
        std::ranges::sort(sorted, {}, text);
        fed = sorted;
    }
    if (!account.positions.empty() || account.run || told) {
        const auto carry_of = [&](const Fed& symbol) { return carry(desk, symbol, users, told); };
        charge = marked_sum(0.0, fed | std::views::transform(carry_of));
    }
    if (account.funds < 0.0) {
        const std::optional<double> year_fraction = elapsed(desk, account.last_bar_time);
        const double interest = year_fraction.value_or(0.0) * desk.settings.margin_rate * -account.funds;
        if (told) told->interest = interest;
        charge += interest;
    }
    account.funds -= charge;
    if (account.run) account.run->own.cash -= charge - users;  // a run pays for what is its own

    if (!samples_.empty() || account.unpaid_rates) {
        note(account, fed, account.unpaid_rates,
             [&](const Symbol& symbol, const double*) { return rate_of(account, symbol); });
    }
    if (bar_time_) {
        if (const std::optional<std::int64_t> last = account.last_bar_time) {
            note(account, fed, account.unpaid_since,
                 [&](const Symbol&, const std::int64_t* earlier) { return earlier ? *earlier : *last; });
        }
        account.last_bar_time = bar_time_->milliseconds;
    } else if (desk.settings.bar_year_fraction) {
        note(account, fed, account.unpaid_bars,
             [](const Symbol&, const std::uint64_t* earlier) { return earlier ? *earlier + 1 : 1; });
    }
    bar_time_.reset();
}

std::optional<double> HoldingCosts::elapsed(const Desk& desk, std::optional<std::int64_t> since) const {
    return years_between(since, bar_time_, desk.settings);
}

std::optional<double> HoldingCosts::rate_of(const Account& account, const Symbol& symbol) const {
    const double* earlier = find(account.unpaid_rates, symbol);
    const Sample* sample = samples_.find(symbol);
    if (!sample || sample->bar_number != account.bar_number)
        return earlier ? std::optional(*earlier) : std::nullopt;
    return sample->rate + (earlier ? *earlier : 0.0);
}

double HoldingCosts::carry(const Desk& desk, const Fed& fed, double& users, HoldingCharges* told) {
    const CarryModel& model = desk.costs_of(*fed.symbol).carry;
    if (std::holds_alternative<NoCarry>(model)) return 0.0;
    const double held = desk.account.position(*fed.symbol), own = desk.own(*fed.symbol);
    const bool is_held = held != 0.0 || own != 0.0;
    if (!is_held && !told) return 0.0;  // the owners of a run may hold a symbol against each other
    std::optional<double> rate;
    if (model.column()) {
        rate = rate_of(desk.account, *fed.symbol);
        coverage_.wanted += is_held;
        coverage_.seen += is_held && rate;
    }
    const std::int64_t* since = find(desk.account.unpaid_since, *fed.symbol);
    const std::uint64_t* bars = find(desk.account.unpaid_bars, *fed.symbol);
    std::optional<double> year_fraction = elapsed(desk, since ? *since : desk.account.last_bar_time);
    if (!since && bars && year_fraction) *year_fraction *= static_cast<double>(*bars + 1);
    const auto charge_for = [&](double units) {
        const double charge = model.carry({year_fraction, rate, units, opening(fed.quote->bar)});
        return std::isfinite(charge) ? charge : 0.0;  // a bar without an open must not spoil the cash for good
    };
    if (told) {
        const HoldingCharges::Rate rates{*fed.symbol, charge_for(1.0), charge_for(-1.0)};
        if (rates.per_long != 0.0 || rates.per_short != 0.0) told->rates.push_back(rates);
    }
    const double charge = charge_for(held);
    if (own != held) users += charge - charge_for(own);
    return charge;
}

}  // namespace torvex
