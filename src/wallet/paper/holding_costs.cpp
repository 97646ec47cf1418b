#include "wallet/paper/holding_costs.h"

namespace torvex {
namespace {

// The time of a held symbol's last bar, where later ones lacked it.
const std::int64_t* unpaid_since(const Account& account, const Symbol& symbol) {
    return account.unpaid_since ? account.unpaid_since->find(symbol) : nullptr;
}

// Notes which held symbols the bar lacks. It has charged the others.
void note_unpaid(Account& account) {
    std::optional<SymbolTable<std::int64_t>> unpaid;
    for (const auto& [symbol, units] : account.positions) {
        const Quote* quote = account.bars.find(symbol);
        if (!quote || quote->bar_number == account.bar_number) continue;
        const std::int64_t* earlier = unpaid_since(account, symbol);
        if (!unpaid) unpaid.emplace();
        (*unpaid)[symbol] = earlier ? *earlier : *account.last_bar_time;
    }
    account.unpaid_since = std::move(unpaid);
}

}  // namespace

void HoldingCosts::observe(const Desk& desk, const Symbol& symbol, const Atom& atom) {
    bar_time_ = std::max(bar_time_, atom.time);  // symbols can have bars of several cadences
    const auto column = desk.costs_of(symbol).carry.column();
    const OverlayValue* cell = column && atom.overlays ? atom.overlays->get_by_key(*column) : nullptr;
    const double* rate = cell ? std::get_if<double>(cell) : nullptr;
    if (rate && std::isfinite(*rate)) samples_[symbol] = {*rate, desk.account.bar_number};
}

void HoldingCosts::charge(Desk& desk, std::span<const Fed> fed) {
    Account& account = desk.account;
    const std::optional<double> year_fraction = elapsed(desk, account.last_bar_time);
    double charge = 0.0, users = 0.0;
    if (!account.positions.empty() || account.run) {
        const auto carry_of = [&](const Fed& symbol) { return carry(desk, symbol, year_fraction, users); };
        charge = marked_sum(0.0, fed | std::views::transform(carry_of));
    }
    if (year_fraction && account.funds < 0.0) {
        charge += *year_fraction * desk.settings.margin_rate * -account.funds;
    }
    account.funds -= charge;
    if (account.run) account.run->own.cash -= charge - users;  // a run pays for what is its own

    if (bar_time_) {
        const bool lacks_symbols = fed.size() < account.bars.size();
        if (account.last_bar_time && (lacks_symbols || account.unpaid_since)) note_unpaid(account);
        account.last_bar_time = bar_time_->milliseconds;
    }
    bar_time_.reset();
}

std::optional<double> HoldingCosts::elapsed(const Desk& desk, std::optional<std::int64_t> since) const {
    if (!since || !bar_time_ || bar_time_->milliseconds <= *since) return desk.settings.bar_year_fraction;
    return (static_cast<double>(bar_time_->milliseconds) - static_cast<double>(*since)) / 1000.0 /
           kSecondsPerYear;
}

double HoldingCosts::carry(const Desk& desk, const Fed& fed, std::optional<double> year_fraction,
                           double& users) {
    const double held = desk.account.position(*fed.symbol), own = desk.own(*fed.symbol);
    if (held == 0.0 && own == 0.0) return 0.0;
    const CarryModel& model = desk.costs_of(*fed.symbol).carry;
    std::optional<double> rate;
    if (model.column()) {
        const Sample* sample = samples_.find(*fed.symbol);
        if (sample && sample->bar_number == desk.account.bar_number) rate = sample->rate;
        ++coverage_.wanted;
        coverage_.seen += rate.has_value();
    }
    if (const std::int64_t* since = unpaid_since(desk.account, *fed.symbol))
        year_fraction = elapsed(desk, *since);
    const auto charge_for = [&](double units) {
        const double charge = model.carry({year_fraction, rate, units, fed.quote->bar.open});
        return std::isfinite(charge) ? charge : 0.0;  // a bar without an open must not spoil the cash for good
    };
    const double charge = charge_for(held);
    if (own != held) users += charge - charge_for(own);
    return charge;
}

}  // namespace torvex
