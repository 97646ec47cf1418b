#include "sweep/follower.h"

#include <algorithm>

namespace torvex {
namespace {

// What a fill costs an account beyond its share of what the run has paid: nothing where costs grow with the trade.
double excess_cost(const BarFill& of_run, double share, const MarketCosts& costs, const Market& market) {
    const Fill& fill = of_run.fill;
    const TradingCosts& model = *costs.find(fill.symbol);
    const double units = share * fill.units,
                 price = price_of_share(fill, share, model, market.bars()[of_run.bar]);
    const double slipped = toward(fill.side, units) * (price - fill.price);
    if (fill.commission == 0.0) return slipped;
    return slipped + model.commission.commission(units * price, units) - share * fill.commission;
}

}  // namespace

double price_of_share(const Fill& fill, double share, const TradingCosts& costs, const Snapshot& bar) {
    // All other models slip by the same share of the price, whatever the size.
    if (!std::holds_alternative<VolumeParticipationSlippage>(costs.slippage)) return fill.price;
    const Candle* candle = bar.bar_of(fill.symbol);
    if (!candle) return fill.price;
    const auto slipped = [&](double units) {
        return costs.slippage.adjust(1.0, units, fill.side, fill.kind, *candle);
    };
    const double before = slipped(fill.units);
    return before > 0.0 ? fill.price * (std::max(slipped(share * fill.units), 0.0) / before) : fill.price;
}

bool Follower::next() {
    if (equity_.empty()) return false;
    const auto later = std::ranges::upper_bound(ahead_, next_bar_++, {}, &BarFill::bar);
    filled_ = {ahead_.begin(), later};
    ahead_ = {later, ahead_.end()};
    worth_ = share_ * equity_.front();
    for (const BarFill& fill : filled_) worth_ -= excess_cost(fill, share_, costs_, market_);
    worth_ = std::max(worth_, 0.0);
    if (!filled_.empty()) share_ = share_of_run(worth_, equity_.front());
    equity_ = equity_.subspan(1);
    return true;
}

RunSlice Beginner::follow(RunSlice window) {
    if (!(window.initial_equity > 0.0)) return window;
    const double share = cash_ / window.initial_equity;
    const auto costs_more = [&](const BarFill& fill) {
        return std::fabs(excess_cost(fill, share, costs_, market_)) > 1e-9 * share * fill.fill.commission;
    };
    if (std::ranges::none_of(window.fills, costs_more)) return window;
    equity_.clear();
    for (Follower account(market_, costs_, share, window.equity, window.fills, window.first_bar);
         account.next();) {
        if (account.worth() == 0.0 && !window.ruin_bar) window.ruin_bar = equity_.size();
        equity_.push_back(account.worth() / share);
    }
    window.equity = equity_;
    return window;
}

}  // namespace torvex
