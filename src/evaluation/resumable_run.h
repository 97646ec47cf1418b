// A run that is cut into parts. Each goes on from the state that the last one left, and all of them together trade
// like the whole run, to the last bit.
#pragma once

#include "backtest/drive.h"
#include "evaluation/blueprint.h"
#include "evaluation/market.h"
#include "evaluation/run_state.h"

namespace torvex {

// Refusals are worded for users, with the tags that lead to a fault on a line of their own.
class ResumableRun {
public:
    struct Part {
        RunReport report;
        RunState state;
    };

    // The next part of a run, over the bars of the market, which may be none. The first part has no state to go on
    // from; a state that is not of this strategy is refused. What is given here has to outlive the run.
    static Result<ResumableRun> create(Blueprint blueprint, const Market& market, const RunState* resumed);

    // The account becomes the saved one, unless it keeps its own state. Where the run is refused or stopped, it may
    // have changed by then. `bars` are those of the market.
    Result<Part> drive(Wallet& account, BarSource& bars, DriveOptions options = {}) &&;

private:
    ResumableRun(Blueprint blueprint, const Market& market, const RunState* resumed)
        : blueprint_(std::move(blueprint)), market_(market), resumed_(resumed) {}

    Status resume();
    Status open(Wallet& account, const DriveOptions& options);
    RunState state(const Wallet& account) const;

    Blueprint blueprint_;
    const Market& market_;
    const RunState* resumed_;
    ColumnsPtr columns_;
    Cadences cadences_;
    std::unique_ptr<Strategy> strategy_;  // of the first part, once its account is known
};

}  // namespace torvex
