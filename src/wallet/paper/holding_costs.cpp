#include "wallet/paper/holding_costs.h"

namespace torvex {
namespace {

// When the symbol had its last bar, as far as it is known.
std::optional<std::int64_t> last_bar_of(const Account& account, const Symbol& symbol) {
    const std::int64_t* earlier = account.unpaid_since ? account.unpaid_since->find(symbol) : nullptr;
    return earlier ? *earlier : account.last_bar_time;
}

// Notes which held symbols the bar lacks. It has charged the others.
void note_unpaid(Account& account) {
    std::optional<SymbolTable<std::int64_t>> unpaid;
    for (const auto& [symbol, units] : account.positions) {
        const Quote* quote = account.bars.find(symbol);
        const std::optional<std::int64_t> since = last_bar_of(account, symbol);
        if (!since || !quote || quote->bar_number == account.bar_number) continue;
        if (!unpaid) unpaid.emplace();
        (*unpaid)[symbol] = *since;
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
    double charge = 0.0, users = 0.0;
    if (!account.positions.empty() || account.run) {
        const auto carry_of = [&](const Fed& symbol) { return carry(desk, symbol, users); };
        charge = marked_sum(0.0, fed | std::views::transform(carry_of));
    }
    if (account.funds < 0.0) {
        charge +=
            elapsed(desk, account.last_bar_time).value_or(0.0) * desk.settings.margin_rate * -account.funds;
    }
    account.funds -= charge;
    if (account.run) account.run->own.cash -= charge - users;  // a run pays for what is its own

    if (bar_time_) {
        if (fed.size() < account.bars.size() || account.unpaid_since) note_unpaid(account);
        account.last_bar_time = bar_time_->milliseconds;
    }
    bar_time_.reset();
}

std::optional<double> HoldingCosts::elapsed(const Desk& desk, std::optional<std::int64_t> since) const {
    if (!since || !bar_time_ || bar_time_->milliseconds <= *since) return desk.settings.bar_year_fraction;
    return (static_cast<double>(bar_time_->milliseconds) - static_cast<double>(*since)) / 1000.0 /
           kSecondsPerYear;
}

double HoldingCosts::carry(const Desk& desk, const Fed& fed, double& users) {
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
    const std::optional<double> year_fraction = elapsed(desk, last_bar_of(desk.account, *fed.symbol));
    const auto charge_for = [&](double units) {
        const double charge = model.carry({year_fraction, rate, units, fed.quote->bar.open});
        return std::isfinite(charge) ? charge : 0.0;  // a bar without an open must not spoil the cash for good
    };
    const double charge = charge_for(held);
    if (own != held) users += charge - charge_for(own);
    return charge;
}

}  // namespace torvex
