#include "wallet/paper/holding_costs.h"

namespace torvex {
namespace {

// The part of a year since the previous bar, as far as the bars' times tell it.
std::optional<double> elapsed(const Desk& desk, std::optional<Timestamp> now) {
    const std::optional<std::int64_t> last = desk.account.last_bar_time;
    if (!last || !now || now->milliseconds <= *last) return desk.settings.bar_year_fraction;
    return (static_cast<double>(now->milliseconds) - static_cast<double>(*last)) / 1000.0 / kSecondsPerYear;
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
    const std::optional<double> year_fraction = elapsed(desk, bar_time_);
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

    if (bar_time_) account.last_bar_time = bar_time_->milliseconds;
    bar_time_.reset();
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
    const auto charge_for = [&](double units) {
        const double charge = model.carry({year_fraction, rate, units, fed.quote->bar.open});
        return std::isfinite(charge) ? charge : 0.0;  // a bar without an open must not spoil the cash for good
    };
    const double charge = charge_for(held);
    if (own != held) users += charge - charge_for(own);
    return charge;
}

}  // namespace torvex
