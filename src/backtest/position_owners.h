// Who owns the positions of a strategy, where they are several: the children of a portfolio. The loop tells them what an
// account knows only of the whole, and asks them for what only they know.
#pragma once

#include "backtest/run_report.h"

namespace torvex {

class PositionOwners {
public:
    // What holding the positions has cost on a bar, before the fills that the bar brings.
    virtual void on_charges(const HoldingCharges& charges) = 0;
    // What their orders come to at the open of a bar, by what each of them owns then.
    virtual const SymbolTable<OwnersTarget>& targets_at_open(const BarsAhead& bars, Wallet& account) = 0;
    // What each holds and wants to be out of at some price.
    virtual std::span<GuardedHolding> guarded_holdings() = 0;

    // What they were refused since the last call. It takes the place of what the account has refused the strategy.
    virtual std::vector<Rejection> take_rejections() = 0;
    // What they traded since the last call.
    virtual Attribution take_attribution() = 0;

    // What fills from here on was asked for at the end of the run, and not by them.
    virtual void begin_closeout() {}
    // The closeout of a run has filled, and closed all that the account held for the run if it `was_flattened`. They may
    // still hold something against each other.
    virtual void close_out(bool was_flattened) = 0;

protected:
    ~PositionOwners() = default;
};

}  // namespace torvex
