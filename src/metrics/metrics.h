// What one run was worth: a value for each of the metrics, absent where it is undefined.
#pragma once

#include <span>

#include "base/json.h"
#include "metrics/metric.h"

namespace torvex {

class Metrics {
public:
    // metrics["returns.total"]. Counts are kept as reals too.
    MaybeReal& operator[](Metric metric) { return values_[metric.place()]; }
    const MaybeReal& operator[](Metric metric) const { return values_[metric.place()]; }

private:
    std::array<MaybeReal, kMetrics.size()> values_;
};

// An object for each section. Undefined metrics have no key, and neither has a section without any.
Json save(const Metrics& metrics);

// The account is taken for a closed one: whatever moves its equity is profit or loss.
Metrics metrics_of(RunFacts& run);
Metrics metrics_of(const RunSlice& run, const MetricSettings& settings);
Metrics metrics_of(const RunReport& report, const MetricSettings& settings);

// One metric of several documents together. Every value counts alike, so that a single one deviates by 0.
struct MeanStd {
    double mean, std;
};
std::optional<MeanStd> mean_std(std::span<const double> values);

}  // namespace torvex
