// What a member of a panel earned out of sample, as one account. It follows the runs that the folds have chosen: it
// holds its share of whatever they hold, trades the difference where one fold follows another, and pays each time
// what a trade of its own size costs.
#pragma once

#include "evaluation/account_settings.h"
#include "metrics/run_slice.h"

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
    // The bars that all the runs were over, and the account as each of them opened it.
    Composite(const Market& market, const PaperWallet& account);

    void follow(const Stretch& run);

    // Counts the bars that were followed. What is traded between two folds fills on the first bar of the second, at
    // the closes before it.
    RunReport report() && { return std::move(report_); }

private:
    using Holdings = SymbolTable<Held>;

    double turn_to(const Holdings& leading, double equity);
    double excess_commission(std::span<const BarFill> fills, double share) const;
    void trade(Fill fill, double target);

    const Market& market_;
    SymbolTable<TradingCosts> costs_;
    RunReport report_;
    double worth_;
    Holdings held_;               // what is open alone
    std::uint64_t next_bar_ = 0;  // of the market
};

}  // namespace torvex
