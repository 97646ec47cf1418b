// How sure the metrics of one run are. Its own bars in new orders give each metric an interval and an error;
// the same strategy on a market in new orders tells how often chance does as well.
#pragma once

#include <atomic>
#include <functional>

#include "backtest/run_report.h"
#include "metrics/metrics.h"
#include "montecarlo/reordered_market.h"
#include "montecarlo/resample.h"

namespace torvex {

struct MonteCarloConfig {
    std::uint64_t permutations;
    ResampleScheme scheme;
    std::uint64_t seed;
    double ci_level;                   // what share of the resampled values an interval holds
    bool reruns;                       // whether the strategy runs again
    std::vector<std::string> metrics;  // as users name them; none stands for the usual ones

    // Refuses names that no metric has, or several. Ask before the run that is to be judged: an account that has
    // traded can't take it back.
    Status check() const;
};

struct MetricSignificance {
    Metric metric;
    MaybeReal observed, ci_lower, ci_upper, std_error, p_value_rerun;
};

// The values behind an estimate: one row for each path, with a value for each of the metrics.
struct SampleSet {
    std::string_view estimator;
    std::vector<std::vector<MaybeReal>> rows;
};

struct MonteCarlo {
    MonteCarloConfig config;
    std::vector<MetricSignificance> metrics;
    std::vector<SampleSet> samples;
};

// Runs the strategy over these bars, on a new account.
using Rerun = std::function<RunReport(BarSource& bars)>;

// Judges the run that a strategy made over the bars of the market. The settings have passed their check. `rerun` is
// called from several threads at once, and only where the settings ask for it.
MonteCarlo run_montecarlo(const RunReport& report, std::span<const Snapshot> market,
                          const MetricSettings& settings, const MonteCarloConfig& config, const Rerun& rerun,
                          const std::atomic<bool>& stop);

// The section `montecarlo` of a run's document, with the samples.
Json save(const MonteCarlo& result);

// --- statistics of a sample -------------------------------------------------------------------------------

// Between two values the percentiles lie on a straight line. NaNs do not count.
MaybeReal percentile(std::vector<double> values, double q);
// Over one value less than there are finite ones.
MaybeReal std_dev(std::vector<double> values);

}  // namespace torvex
