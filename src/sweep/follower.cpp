#include "sweep/follower.h"

#include <algorithm>

namespace torvex {
namespace {

// What a fill costs an account beyond its share of what the run has paid: nothing where commissions grow with the trade.
double excess_commission(const MarketCosts& costs, const Fill& fill, double share) {
    if (fill.commission == 0.0) return 0.0;
    const double units = share * fill.units;
    return costs.find(fill.symbol)->commission.commission(units * fill.price, units) - share * fill.commission;
}

}  // namespace

bool Follower::next() {
    if (equity_.empty()) return false;
    const auto later = std::ranges::upper_bound(ahead_, next_bar_++, {}, &BarFill::bar);
    filled_ = {ahead_.begin(), later};
    ahead_ = {later, ahead_.end()};
    worth_ = share_ * equity_.front();
    for (const BarFill& fill : filled_) worth_ -= excess_commission(costs_, fill.fill, share_);
    worth_ = std::max(worth_, 0.0);
    if (!filled_.empty()) share_ = share_of_run(worth_, equity_.front());
    equity_ = equity_.subspan(1);
    return true;
}

RunSlice Beginner::follow(RunSlice window) {
    if (!(window.initial_equity > 0.0)) return window;
    const double share = cash_ / window.initial_equity;
    const auto costs_more = [&](const BarFill& fill) {
        return std::fabs(excess_commission(costs_, fill.fill, share)) > 1e-9 * share * fill.fill.commission;
    };
    if (std::ranges::none_of(window.fills, costs_more)) return window;
    equity_.clear();
    for (Follower account(costs_, share, window.equity, window.fills, window.first_bar); account.next();) {
        if (account.worth() == 0.0 && !window.ruin_bar) window.ruin_bar = equity_.size();
        equity_.push_back(account.worth() / share);
    }
    window.equity = equity_;
    return window;
}

}  // namespace torvex
