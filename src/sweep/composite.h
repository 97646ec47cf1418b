// What a member of a panel earned out of sample, as one account. It follows the runs that the folds have chosen, and
// trades what they hold differently where one fold follows another.
#pragma once

#include "sweep/follower.h"

namespace torvex {

// Some bars of a run, which is gone.
struct Stretch {
    explicit Stretch(const RunSlice& slice);

    std::uint64_t first_bar;
    double initial_equity;
    std::vector<double> equity;
    std::vector<BarFill> fills;
    std::vector<Units> held;  // before the first of the bars
};

class Composite {
public:
    // The bars that all the runs were over, and the account that each of them opened.
    Composite(const Market& market, const AccountSettings& account);

    void follow(const Stretch& run);

    // Counts the bars that were followed. What is traded between two folds fills on the first bar of the second, at
    // the closes before it.
    RunReport report() && { return std::move(report_); }

private:
    using Holdings = SymbolTable<Held>;

    double turn_to(const Holdings& leading, double equity);
    void trade(Fill fill, double target);

    const Market& market_;
    MarketCosts costs_;
    RunReport report_;
    double worth_;
    Holdings held_;               // what is open alone
    std::uint64_t next_bar_ = 0;  // of the market
};

}  // namespace torvex
