#include "montecarlo/montecarlo.h"

#include <mutex>

#include "base/long_series.h"
#include "base/parallel.h"
#include "indicators/ops/tolerance.h"
#include "metrics/returns.h"
#include "metrics/run_slice.h"

namespace torvex {
namespace {

Result<std::vector<Metric>> metrics_named(const std::vector<std::string>& names) {
    if (!names.empty()) return find_metrics(names);
    return std::vector<Metric>{"risk_adjusted.sharpe", "risk_adjusted.sortino",       "risk_adjusted.calmar",
                               "returns.total_pct",    "returns.annualized_mean_pct", "drawdown.max_pct"};
}

// One value for each metric; nothing where a document has no number for it.
using Row = std::vector<MaybeReal>;

Row values_of(RunSlice run, const std::vector<Metric>& metrics, const MetricSettings& settings) {
    RunFacts facts;
    facts.turn_to(std::move(run), settings);
    Row row;
    for (const Metric metric : metrics) {
        const MaybeReal value = metric.row().value(facts);
        row.push_back(value ? if_finite(*value) : value);
    }
    return row;
}

// The metrics of an account that earned the observed returns in another order. They say nothing of trades, for
// such an account has no fills.
Row values_of_path(std::span<const double> returns, double initial_equity, std::span<const std::uint64_t> order,
                   const std::vector<Metric>& metrics, const MetricSettings& settings) {
    std::vector<double> path(order.size());
    double equity = initial_equity;
    for (std::size_t bar = 0; bar < order.size(); ++bar) {
        equity *= 1.0 + returns[order[bar]];
        path[bar] = equity > 0.0 ? equity : 0.0;
    }
    const auto ruin = std::ranges::find(path, 0.0);
    RunSlice run = {.equity = path, .initial_equity = initial_equity};
    if (ruin != path.end()) run.ruin_bar = ruin - path.begin();
    Row row = values_of(std::move(run), metrics, settings);
    for (std::size_t i = 0; i < metrics.size(); ++i) {
        if (metrics[i].row().section() == "trades") row[i] = {};
    }
    return row;
}

// Draws orders of the bars one after the other, and reduces each to a row on any core: only a few orders are
// held at a time.
std::vector<Row> sample_rows(std::uint64_t count, Resampler& resampler, const std::atomic<bool>& stop,
                             const std::function<Row(std::span<const std::uint64_t>)>& reduce) {
    std::vector<Row> rows(count);
    std::mutex drawing;
    std::size_t drawn = 0;
    parallel_for(count, stop, [&](std::size_t) {
        std::vector<std::uint64_t> order(resampler.bars());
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

std::vector<double> column(const std::vector<Row>& rows, std::size_t place) {
    std::vector<double> values;
    for (const Row& row : rows) {
        if (row[place]) values.push_back(*row[place]);
    }
    return values;
}

// How often chance did at least as well. The observed run counts as one such case, and so do runs that equal it but
// for roundings: many markets hold the very bar that was the observed run's worst.
MaybeReal p_value(Metric metric, MaybeReal observed, const std::vector<double>& by_chance) {
    if (!observed || by_chance.empty()) return {};
    // Of the metrics that no ranking uses, a smaller number is better for drawdowns alone.
    const bool is_lower_better = metric.row().better == Better::lower || metric == "drawdown.count";
    const auto is_worse = [&](double value) {
        return is_lower_better ? Tolerance().is_above(value, *observed)
                               : Tolerance().is_above(*observed, value);
    };
    const std::size_t as_good = std::ranges::count_if(by_chance, std::not_fn(is_worse));
    return static_cast<double>(as_good + 1) / static_cast<double>(by_chance.size() + 1);
}

}  // namespace

Status MonteCarloConfig::check() const {
    const Result<std::vector<Metric>> named = metrics_named(metrics);
    if (!named) return std::unexpected(named.error());
    expect_room({permutations, named->size(), sizeof(MaybeReal)});
    return {};
}

MonteCarlo run_montecarlo(const RunReport& report, std::span<const Snapshot> market,
                          const MetricSettings& settings, const MonteCarloConfig& config, const Rerun& rerun,
                          const std::atomic<bool>& stop) {
    const std::vector<Metric> metrics = metrics_named(config.metrics).value();
    const std::vector<double> returns = per_bar_returns(report.equity_curve, report.initial_equity);
    Resampler resampler(returns.size(), config.scheme, config.seed);
    MonteCarlo result{config, {}, {}};
    result.samples.push_back(
        {"bootstrap_ci", sample_rows(config.permutations, resampler, stop, [&](const auto& order) {
             return values_of_path(returns, report.initial_equity, order, metrics, settings);
         })});
    if (config.reruns) {
        const ReorderedMarket reordered(market);
        result.samples.push_back(
            {"null_rerun", sample_rows(config.permutations, resampler, stop, [&](const auto& order) {
                 ReorderedBars bars(reordered, order);
                 const RunReport by_chance = rerun(bars);
                 return values_of(whole_run(by_chance), metrics, settings);
             })});
    }

    const Row observed = values_of(whole_run(report), metrics, settings);
    const double left_out = (1.0 - std::clamp(config.ci_level, 0.0, 1.0)) * 0.5;  // at each end
    for (std::size_t i = 0; i < metrics.size(); ++i) {
        const std::vector<double> values = column(result.samples[0].rows, i);
        MetricSignificance metric{metrics[i], observed[i], {}, {}, {}, {}};
        metric.ci_lower = percentile(values, left_out);
        metric.ci_upper = percentile(values, 1.0 - left_out);
        metric.std_error = std_dev(values);
        if (config.reruns)
            metric.p_value_rerun = p_value(metrics[i], observed[i], column(result.samples[1].rows, i));
        result.metrics.push_back(metric);
    }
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
