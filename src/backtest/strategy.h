// What a run drives. On each bar the loop hands over the fills and refusals of the account, lets the strategy
// take the bar in, and lets it trade once it is ready.
#pragma once

#include "backtest/position_owners.h"
#include "runtime/chain.h"
#include "runtime/run_cells.h"
#include "snapshot/bars_ahead.h"

namespace torvex {

class Strategy {
public:
    virtual ~Strategy() = default;

    // Takes the current bar in. Those that are known behind it must follow, one after another.
    // Gives whether the bar carries a symbol that the strategy trades, or a series that it reads. Any other passes it
    // by, as if the run did not have it: nothing changes, and nothing is to be traded.
    virtual bool update(const BarsAhead& bars) = 0;
    // Whether that bar counts for its rules, which go by the series that they read. Others only move prices.
    virtual bool is_bar_of_rules() const { return true; }
    virtual void trade(Wallet& account) = 0;  // reads what update has left, and submits orders
    // A bar opens, and the orders that have waited for it are about to fill. Until now they can be taken back.
    virtual void open(const BarsAhead& /*bars*/, Wallet& /*account*/) {}
    virtual bool is_ready() const = 0;

    // How many of the bars behind the current one it can take in at once, as long as nothing fills: but for the last it
    // surely submits nothing on them, unless it guards what it holds. That is ordered anew on each.
    virtual std::size_t quiet_bars() const { return 0; }
    virtual void pass(const BarsAhead& quiet) {
        for (std::size_t i = 0; i < quiet.size(); ++i) update(quiet.from(i));
    }
    // Where it guards: takes in one of them or more, as long as the account does nothing on them, and adds what that is
    // worth after each. Gives whether it is still to trade on the last.
    virtual bool guards() const { return false; }
    virtual bool pass_guarded(const BarsAhead& quiet, Wallet& account, std::vector<double>& worth) {
        const std::size_t told = worth.size();
        account.add_worth_after(quiet.first(1), worth);
        const bool has_passed = worth.size() > told;
        if (has_passed) update(quiet);
        return has_passed;
    }

    // Whether it places orders for a symbol, as far as it has met it.
    virtual bool trades(const Symbol&) const { return false; }

    virtual void on_fill(const Fill& fill) = 0;
    virtual void on_reject(const Rejection&) {}
    // The end of a run has the last word on what is held of a symbol: a strategy that wanted out just then stays.
    virtual void stay(const Symbol&) {}

    // What its fills have left it with, in the order of the symbols' texts.
    virtual std::vector<Units> owned_positions() const = 0;

    // Resizes what is held on the next trade as if the strategy's own gate had fired, but for some symbols.
    // Null takes that back.
    virtual void force_rebalance(const std::vector<Symbol>* held_out) = 0;

    // Capital was added or taken away, and the strategy is worth so much now.
    virtual void set_capital(double /*equity*/) {}

    // Null where the strategy owns all of its positions itself.
    virtual PositionOwners* owners() { return nullptr; }

    // Nobody will ask for its state, nor go on with it after this run: what none of its rules reads need not be kept.
    virtual void keep_only_what_is_read() {}

    // Back to the state in which it was built.
    virtual void reset() = 0;

    virtual Json save_state() const = 0;
    virtual Status load_state(const Json& saved) = 0;  // what was loaded before a refusal stays loaded

    // A strategy in the same state, which shares nothing with this one.
    std::unique_ptr<Strategy> clone() const {
        std::unique_ptr<Strategy> clone = copy();
        RunCells cells;
        clone->join_run(cells);
        return clone;
    }
    // Its two steps, as for a chain: the copy still has the positions and books of this one, until it joins a
    // run. A strategy that holds others joins them together with its chains, which may read their books.
    virtual std::unique_ptr<Strategy> copy() const = 0;
    virtual void join_run(RunCells&) {}

    // The shape of a node that holds the strategy.
    virtual Shape shape() const = 0;

protected:
    Strategy() = default;
    Strategy(const Strategy&) = default;
    Strategy& operator=(const Strategy&) = default;
};

}  // namespace torvex
