#include "metrics/metric.h"

#include <algorithm>

#include "base/nearest.h"
#include "base/text.h"

namespace torvex {
namespace {

// The name alone, where it tells enough. Beside `max_pct` and `max_bars`, `max` needs its section.
std::string_view telling_name(const MetricRow& row) {
    const auto goes_on = [&](const MetricRow& other) {
        return other.name().starts_with(row.name()) && other.name().substr(row.name().size()).starts_with('_');
    };
    return std::ranges::any_of(kMetrics, goes_on) ? row.key : row.name();
}

}  // namespace

Result<Metric> find_metric(std::string_view name) {
    const auto written = name.contains('.') ? [](const MetricRow& row) { return row.key; }
                                            : [](const MetricRow& row) { return row.name(); };
    std::vector<std::string_view> found;
    std::size_t place = 0;
    for (std::size_t i = 0; i < kMetrics.size(); ++i) {
        if (written(kMetrics[i]) != name) continue;
        found.push_back(kMetrics[i].key);
        place = i;
    }
    if (found.size() == 1) return Metric(place);
    if (found.empty()) {
        std::vector<std::string_view> names, written;
        for (const MetricRow& row : kMetrics) {
            names.push_back(row.name());
            written.push_back(telling_name(row));
        }
        const std::string nearest = nearest_names(name.substr(name.find('.') + 1), names, written);
        Refusal refusal(fill("unknown metric `{}` (see `metrics.yml` for available names)", name));
        if (!nearest.empty()) refusal = std::move(refusal).noting(nearest);
        return std::unexpected(std::move(refusal).noting(
            "the names are those of `evaluate_report`, such as `sharpe` or `run.bars`"));
    }
    return refuse(fill("metric `{}` is ambiguous ({} matches: {}). Use a dotted path.", name, found.size(),
                       joined(found, ", ")));
}

Result<std::vector<Metric>> find_metrics(std::span<const std::string> names) {
    std::vector<Metric> metrics;
    for (const std::string& name : names) {
        const Result<Metric> metric = find_metric(name);
        if (!metric) return std::unexpected(metric.error());
        metrics.push_back(*metric);
    }
    return metrics;
}

}  // namespace torvex
