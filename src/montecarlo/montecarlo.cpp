#include "montecarlo/montecarlo.h"

#include <mutex>

#include "base/parallel.h"
#include "metrics/returns.h"
#include "metrics/run_slice.h"

namespace torvex {
namespace {

Result<std::vector<Metric>> metrics_named(const std::vector<std::string>& names) {
    if (names.empty()) {
        return std::vector<Metric>{"risk_adjusted.sharpe",        "risk_adjusted.sortino",
                                   "risk_adjusted.calmar",        "returns.total_pct",
                                   "returns.annualized_mean_pct", "drawdown.max_pct"};
    }
    std::vector<Metric> metrics;
    for (const std::string& name : names) {
        const Result<Metric> metric = find_metric(name);
        if (!metric) return std::unexpected(metric.error());
        metrics.push_back(*metric);
    }
    return metrics;
}

// The values of the metrics in one document, where they are numbers.
using Row = std::vector<MaybeReal>;
Row values_of(const Metrics& document, const std::vector<Metric>& metrics) {
    Row row;
    for (const Metric metric : metrics) {
        const MaybeReal value = document[metric];
        row.push_back(value ? if_finite(*value) : value);
    }
    return row;
}

// Draws orders of the bars one after the other, and reduces each to a row on any core. So only a few are held at a time.
std::vector<Row> reduced_orders(std::uint64_t count, std::uint64_t bars, Resampler& resampler,
                                const std::atomic<bool>& stop,
                                const std::function<Row(std::span<const std::uint64_t>)>& reduce) {
    std::vector<Row> rows(count);
    std::mutex drawing;
    std::size_t drawn = 0;
    parallel_for(count, stop, [&](std::size_t) {
        std::vector<std::uint64_t> order(bars);
        std::size_t place;
        {
            // Whoever comes next draws the next order, so that it does not matter who that is.
            const std::lock_guard lock(drawing);
            place = drawn++;
            resampler.draw([to = order.begin()](std::uint64_t bar) mutable { *to++ = bar; });
        }
        rows[place] = reduce(order);
    });
    return rows;
}

// The document of an account that earned the observed returns in another order.
Metrics metrics_of_path(std::span<const double> returns, double initial_equity,
                        std::span<const std::uint64_t> order, const MetricSettings& settings) {
    std::vector<double> path(order.size());
    std::optional<std::uint64_t> ruin_bar;
    double equity = initial_equity;
    for (std::size_t bar = 0; bar < order.size(); ++bar) {
        equity *= 1.0 + returns[order[bar]];
        path[bar] = equity > 0.0 ? equity : 0.0;
        if (path[bar] == 0.0 && !ruin_bar) ruin_bar = bar;
    }
    return metrics_of(RunSlice{.equity = path, .initial_equity = initial_equity, .ruin_bar = ruin_bar},
                      settings);
}

std::vector<double> column(const std::vector<Row>& rows, std::size_t place) {
    std::vector<double> values;
    for (const Row& row : rows) {
        if (row[place]) values.push_back(*row[place]);
    }
    return values;
}

// How often chance did at least as well; the observed run itself counts as one such case.
MaybeReal p_value(Metric metric, MaybeReal observed, const std::vector<double>& by_chance) {
    if (!observed || by_chance.empty()) return {};
    // Among the metrics that no ranking uses, only a smaller number of drawdowns is better.
    const MetricRow& row = metric.row();
    const bool is_lower_better = row.better == Better::lower || metric == "drawdown.count";
    const auto as_good = std::ranges::count_if(
        by_chance, [&](double value) { return is_lower_better ? value <= *observed : value >= *observed; });
    return static_cast<double>(as_good + 1) / static_cast<double>(by_chance.size() + 1);
}

}  // namespace

Result<MonteCarlo> run_montecarlo(const RunReport& report, const MetricSettings& settings,
                                  const MonteCarloConfig& config, const Rerun& rerun,
                                  const std::atomic<bool>& stop) {
    const Result<std::vector<Metric>> named = metrics_named(config.metrics);
    if (!named) return std::unexpected(named.error());
    const std::vector<Metric>& metrics = *named;
    expect_room(config.permutations, metrics.size());

    const std::uint64_t bars = report.equity_curve.size();
    const std::vector<double> returns = per_bar_returns(report.equity_curve, report.initial_equity);
    Resampler resampler(bars, config.scheme, config.seed);
    const std::vector<Row> paths =
        reduced_orders(config.permutations, bars, resampler, stop, [&](const auto& order) {
            Row row = values_of(metrics_of_path(returns, report.initial_equity, order, settings), metrics);
            for (std::size_t i = 0; i < metrics.size(); ++i) {
                if (metrics[i].row().section() == "trades") row[i] = {};  // paths have no fills to tell of
            }
            return row;
        });
    std::vector<Row> reruns;
    if (config.reruns) {
        reruns = reduced_orders(config.permutations, bars, resampler, stop, [&](const auto& order) {
            const std::optional<RunReport> report = rerun(order);
            return report ? values_of(metrics_of(*report, settings), metrics) : Row(metrics.size());
        });
    }

    const double beside = (1.0 - std::clamp(config.ci_level, 0.0, 1.0)) * 0.5;
    const Row observed = values_of(metrics_of(report, settings), metrics);
    MonteCarlo result{config, {}, {}};
    for (std::size_t i = 0; i < metrics.size(); ++i) {
        const std::vector<double> values = column(paths, i);
        result.metrics.push_back({.metric = metrics[i],
                                  .observed = observed[i],
                                  .ci_lower = percentile(values, beside),
                                  .ci_upper = percentile(values, 1.0 - beside),
                                  .std_error = std_dev(values),
                                  .p_value_rerun = p_value(metrics[i], observed[i], column(reruns, i))});
    }
    result.samples.push_back({"bootstrap_ci", paths});
    if (config.reruns) result.samples.push_back({"null_rerun", reruns});
    return result;
}

Json save(const MonteCarlo& result) {
    Json::List metrics, names, sets;
    for (const MetricSignificance& metric : result.metrics) {
        names.push_back(metric.metric.row().key);
        Json::Object entry{{"name", names.back()}};
        const std::pair<const char*, MaybeReal> values[] = {{"observed", metric.observed},
                                                            {"ci_lower", metric.ci_lower},
                                                            {"ci_upper", metric.ci_upper},
                                                            {"std_error", metric.std_error},
                                                            {"p_value_rerun", metric.p_value_rerun}};
        for (const auto& [name, value] : values) {
            if (value) entry.emplace(name, *value);
        }
        metrics.push_back(std::move(entry));
    }
    for (const SampleSet& set : result.samples) {
        sets.push_back(Json::Object{{"estimator", set.estimator}, {"rows", save(set.rows)}});
    }
    return Json::Object{
        {"permutations", result.config.permutations},
        {"scheme", text(result.config.scheme)},
        {"seed", result.config.seed},
        {"ci_level", result.config.ci_level},
        {"metrics", std::move(metrics)},
        {"samples", Json::Object{{"metric_names", std::move(names)}, {"sets", std::move(sets)}}}};
}

MaybeReal percentile(std::vector<double> values, double q) {
    std::erase_if(values, [](double value) { return std::isnan(value); });
    if (values.empty() || !std::isfinite(q)) return {};
    std::ranges::sort(values);
    const std::size_t last = values.size() - 1;
    const double place = static_cast<double>(last) * std::clamp(q, 0.0, 1.0);
    const auto lower = static_cast<std::size_t>(place);
    const double value = values[lower], next = values[std::min(lower + 1, last)];
    return value + (next - value) * (place - static_cast<double>(lower));
}

MaybeReal std_dev(std::vector<double> values) {
    std::erase_if(values, [](double value) { return !std::isfinite(value); });
    if (values.size() < 2) return {};
    return Returns(values, {}).stddev();
}

}  // namespace torvex
