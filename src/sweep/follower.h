// An account that follows a run at a size of its own. It holds its share of whatever the run holds, and pays each time
// what a trade of its own size costs: a run that has grown may hardly feel a fixed fee that is a large part of a smaller
// account, and moves the price of a thin market further.
#pragma once

#include "evaluation/account_settings.h"
#include "metrics/run_slice.h"

namespace torvex {

using MarketCosts = SymbolTable<TradingCosts>;

// How much of a run's positions an account can hold that is worth so much.
inline double share_of_run(double worth, double equity) { return equity > 0.0 ? worth / equity : 0.0; }

// The price at which an account trades its share of a fill, on the same bar: the larger an order, the further it slips.
double price_of_share(const Fill& fill, double share, const TradingCosts& costs, const Snapshot& bar);

class Follower {
public:
    // The account has a share of the run's equity before the first of its bars, which are those of the market.
    Follower(const Market& market, const MarketCosts& costs, double share, std::span<const double> run,
             std::span<const BarFill> fills, std::uint64_t first_bar)
        : market_(market), costs_(costs), share_(share), equity_(run), ahead_(fills), next_bar_(first_bar) {}

    // Goes on by a bar, as long as there is one.
    bool next();

    double worth() const { return worth_; }
    double share() const { return share_; }                     // after the fills
    std::span<const BarFill> fills() const { return filled_; }  // of the run on this bar

private:
    const Market& market_;
    const MarketCosts& costs_;
    double share_, worth_ = 0.0;
    std::span<const double> equity_;
    std::span<const BarFill> ahead_, filled_ = {};
    std::uint64_t next_bar_;
};

// Shows windows of a run as they would be to somebody who begins there, with the cash that the run had begun with.
class Beginner {
public:
    Beginner(const AccountSettings& account, const Market& market)
        : market_(market), cash_(account.cash), costs_(account.costs_on(market)) {}

    // All amounts stay those of the run. The equity is lent until the next call.
    RunSlice follow(RunSlice window);

private:
    const Market& market_;
    double cash_;
    MarketCosts costs_;
    std::vector<double> equity_;
};

}  // namespace torvex
