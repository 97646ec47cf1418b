// Goes along with a run, whoever has begun it, for what he may not have meant by it.
#pragma once

#include "evaluation/outcome_doubts.h"
#include "indicators/windows/least_variance.h"

namespace torvex {

// It is made and asked on the thread of the run.
class RunWatch {
public:
    // Gives what shows before the first trade.
    Doubts begin(const BegunRun& run) {
        Doubts told = doubts_about(run);
        rules_ = known_rules(run, told);
        return told;
    }
    void end(const Strategy& strategy) { take_end(strategy, rules_); }  // once the last bar is over

    // Gives what the outcome shows. There are no bars where they were a frame's.
    Doubts judge(const RunReport& report, const Closes& closes, std::span<const Snapshot> bars) const {
        return doubts_about(EndedRun{report, rules_, closes, bars, taken_for_equal - taken_before_});
    }

private:
    KnownRules rules_;
    std::uint64_t taken_before_ = taken_for_equal;
};

}  // namespace torvex
