// What a run of a strategy leaves behind: plain values that metrics, documents and Python read. Bars are
// counted from the run's first, which is 0.
#pragma once

#include <vector>

#include "wallet/wallet.h"

namespace torvex {

struct BarFill {
    std::uint64_t bar;
    Fill fill;
};

struct Rejected {
    std::uint64_t bar;
    Rejection rejection;
};

// One child's share of one booked movement of a portfolio.
struct ChildFill {
    std::uint64_t child;  // in the order in which the children were added
    std::uint64_t bar;
    Fill fill;
    bool crossed;  // traded with a sibling: the account has no fill for it
};

// What each child of a portfolio traded and was worth.
struct Attribution {
    std::vector<std::string> names;
    std::vector<ChildFill> fills;  // in the order in which they were booked
    std::vector<double> equity;    // for each bar, one value a child
    std::vector<double> moved{};   // likewise: the part of it that rebalances have given since the last report

    std::size_t bars() const { return names.empty() ? 0 : equity.size() / names.size(); }
    double equity_of(std::size_t child, std::size_t bar) const { return equity[bar * names.size() + child]; }
};

// A position that was open when a report began, and what its units cost on average.
struct OpenPosition {
    Symbol symbol;
    double units;  // signed
    double entry_price;
};

struct RunReport {
    std::vector<double> equity_curve;  // the account at the end of each bar; 0 from the bar of a ruin on
    double initial_equity = 0.0;       // before the first bar
    std::vector<BarFill> fills{};
    std::vector<Rejected> rejections{};
    std::optional<std::uint64_t> ruin_bar{};   // the first bar that ended with nothing left
    std::optional<Attribution> attribution{};  // of a portfolio
    std::optional<CarryCoverage> carry_coverage{};
    double slippage_cost = 0.0;                  // what spread and slippage took off the fills
    std::vector<OpenPosition> open_positions{};  // which the fills may close, though none of them opened them
    std::optional<double> bars_a_year{};         // by the times of the bars, where they have some
};

}  // namespace torvex
