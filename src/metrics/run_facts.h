// What metrics read of a run, each worked out when the first of them asks for it.
#pragma once

#include "metrics/drawdowns.h"
#include "metrics/growth.h"
#include "metrics/ranked.h"
#include "metrics/returns.h"
#include "metrics/run_slice.h"
#include "metrics/trades.h"

namespace torvex {

class RunFacts {
public:
    // Tells of this run from here on, which is read where it lies. The arrays of earlier runs are used again, so
    // that a thread that judges many needs one object and no new memory.
    void turn_to(RunSlice run, const MetricSettings& settings);

    const RunSlice& run() const { return run_; }
    const MetricSettings& settings() const { return settings_; }
    std::uint64_t bars() const { return run_.equity.size(); }

    Growth growth() const { return Growth(run_.equity, run_.initial_equity, settings_); }
    const Returns& returns();
    Ranked& ranked_returns();
    const Drawdowns& drawdowns();
    double ulcer();
    const Trades& trades();

private:
    std::span<const double> series();

    RunSlice run_;
    MetricSettings settings_;
    std::vector<double> series_;
    std::optional<Returns> returns_;
    std::optional<Ranked> ranked_;
    std::optional<Drawdowns> drawdowns_;
    std::optional<double> ulcer_;
    std::optional<Trades> trades_;
};

}  // namespace torvex
