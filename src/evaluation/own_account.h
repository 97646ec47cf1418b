// A document that trades on an account of its own, for programs that use the engine without Python.
#pragma once

#include "evaluation/resumable_run.h"

namespace torvex {

struct OwnAccountRun {
    double cash;  // with which the account opens, unless the run goes on
    // All other symbols trade for free. Of one that is named twice the last costs count.
    std::vector<std::pair<Symbol, TradingCosts>> costs{};
    std::size_t warm_up = 0;            // of the bars the first, which are taken in without trading
    const RunState* resumed = nullptr;  // the run goes on from here, and so does its account
    Closeout closeout{};
};

// The report tells of the bars behind the warm-up, and the state of all. A symbol that the bars never carry is no fault
// here: `check_symbols` finds it. Nor is an account with nothing left: it is ruined on the first bar that it may trade.
Result<ResumableRun::Part> run_on_own_account(const StrategyDocument& document, std::span<const Snapshot> bars,
                                              const OwnAccountRun& run);

}  // namespace torvex
