// An account that follows a run with money, books and limits of its own. It holds its share of whatever the run holds,
// and pays each time what a trade of its own size costs: a run that has grown may hardly feel a fixed fee that is a
// large part of a smaller account, and moves the price of a thin market further.
//
// A short that the price has run away from is many times as large as what is left of its run. Nobody could open one
// like that, so who takes a run over takes at most what his account may hold, and the rest of his money stays idle
// until the run trades again.
#pragma once

#include "evaluation/account_settings.h"
#include "metrics/run_slice.h"

namespace torvex {

class Follower {
public:
    // Opens the account on the market that the runs are over.
    Follower(const Market& market, const AccountSettings& account);

    // Opens it anew for somebody who holds his share of a run already, before the first of these bars.
    void begin_with(const RunSlice& run);

    // Leaves the run that it has followed for this one. What they hold differently is traded at the closes before the
    // first of these bars, and fills on that bar.
    void turn_to(const RunSlice& run);

    // Follows the run over these bars. Where it has missed some before them, it turns to the run first.
    void follow(const RunSlice& run);

    // Whether following these bars comes to anything else than the run, but for the amounts.
    bool would_differ_from(const RunSlice& run) const;

    double share() const { return share_; }  // of the run's positions that it holds
    double price(const Symbol& symbol) const { return lines_.find(symbol)->price; }  // of what either has held
    const RunReport& report() const { return report_; }  // of the bars that it has followed

private:
    // What both hold of a symbol, and its last price.
    struct Line {
        Held run{}, own{};
        double price = 0.0;
    };
    // What it trades of a symbol.
    struct Trade {
        double units = 0.0, price = 0.0, commission = 0.0;  // units are signed

        // What it takes from an account that reckons with this price.
        double cost(double quoted) const { return units * (price - quoted) + commission; }
    };

    double value(double cash, Held Line::*held) const;
    double worth() const { return value(cash_, &Line::own); }

    void read_positions(const RunSlice& run);
    double share_to_take(double worth, const RunSlice& run) const;
    void move_to(const RunSlice& run);
    void pay_interest();
    void copy(const BarFill& of_run);
    void book(Fill fill, const Trade& trade);
    void end_bar(double equity_of_run);

    const Market& market_;
    SymbolTable<TradingCosts> costs_;
    const PaperSettings& settings_;
    double cash_, cash_of_run_ = 0.0, share_ = 0.0;
    SymbolTable<Line> lines_;
    std::uint64_t next_bar_ = 0;  // of the market
    RunReport report_;
};

// Shows windows of a run as they would be to somebody who begins there, with the cash that the run had begun with.
class Beginner {
public:
    Beginner(const AccountSettings& account, const Market& market) : account_(market, account) {}

    // What the slice reads is lent until the next call.
    RunSlice follow(RunSlice window);

private:
    Follower account_;
};

}  // namespace torvex
