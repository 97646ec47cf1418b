// Some bars of a run in a row, read where they lie. Fills keep the bar numbers that they have in the run.
#pragma once

#include "metrics/positions.h"
#include "runtime/maybe.h"

namespace torvex {

// What trading took from some bars, as the account summed it up, and what they return in total on an account free of
// costs: a twin of the run tells.
struct CostsPaid {
    double commission;
    MaybeReal slippage;  // what spread and slippage took off the fills
    double total_without;
};

struct RunSlice {
    std::span<const double> equity;
    double initial_equity;                    // before the first of the bars
    std::optional<std::uint64_t> ruin_bar{};  // counted from the first of the bars
    std::uint64_t first_bar = 0;
    std::span<const BarFill> fills{};
    Positions positions{};  // open before the first of the bars, and counted as opened on it
    std::optional<CostsPaid> costs{};
    double scale = 1.0;  // of all amounts of money, for somebody who has done the same with more or less of it

    double total_return() const;
};

RunSlice whole_run(const RunReport& report);

// Cuts slices out of a run, each at the start of the last one or later: it goes through the fills once, to know
// the positions that a slice finds open. A copy goes on by itself.
class Slicer {
public:
    explicit Slicer(const RunReport& report);

    void go_to(std::uint64_t bar);
    RunSlice cut(std::uint64_t start, std::uint64_t end);  // the bars from `start` on and before `end`

private:
    const RunReport* report_;
    std::span<const BarFill> ahead_;
    Positions positions_;
};

}  // namespace torvex
