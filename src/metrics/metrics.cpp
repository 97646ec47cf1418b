#include "metrics/metrics.h"

namespace torvex {
namespace {

// Counts are far below what a real holds exactly, unless someone made them up.
std::uint64_t whole(double count) {
    return count < 0x1p64 ? static_cast<std::uint64_t>(count) : std::numeric_limits<std::uint64_t>::max();
}

}  // namespace

Metrics metrics_of(RunFacts& run) {
    Metrics metrics;
    for (std::size_t i = 0; i < kMetrics.size(); ++i) metrics[Metric(i)] = kMetrics[i].value(run);
    return metrics;
}

Metrics metrics_of(const RunSlice& slice, const MetricSettings& settings) {
    RunFacts run;
    run.turn_to(slice, settings);
    return metrics_of(run);
}

Metrics metrics_of(const RunReport& report, const MetricSettings& settings) {
    return metrics_of(whole_run(report), settings);
}

std::optional<MeanStd> mean_std(std::span<const double> values) {
    if (values.empty()) return std::nullopt;
    const Returns together(values, {});
    return MeanStd{together.mean(), std::sqrt(together.variance())};
}

Json save(const Metrics& metrics) {
    std::map<std::string_view, Json::Object> sections;
    for (std::size_t i = 0; i < kMetrics.size(); ++i) {
        const MetricRow& row = kMetrics[i];
        const MaybeReal value = metrics[Metric(i)];
        if (!value) continue;
        sections[row.section()].emplace(row.name(), row.is_count ? Json(whole(*value)) : Json(*value));
    }
    Json::Object document;
    for (auto& [name, section] : sections) document.emplace(name, std::move(section));
    return document;
}

}  // namespace torvex
