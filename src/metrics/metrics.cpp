#include "metrics/metrics.h"

#include "metrics/growth.h"
#include "metrics/ranked.h"
#include "metrics/returns.h"
#include "metrics/run_slice.h"
#include "metrics/trades.h"

namespace torvex {
namespace {

MaybeReal percent(MaybeReal share) { return share ? MaybeReal(100.0 * *share) : share; }
double real(std::uint64_t count) { return static_cast<double>(count); }
MaybeReal real(std::optional<std::uint64_t> count) { return count ? MaybeReal(real(*count)) : MaybeReal(); }
// 29 of 100 are 29 percent, while 100 times 0.29 is a little less.
double percent_of(std::uint64_t part, std::uint64_t all) { return share_of(100.0 * real(part), all); }

void add_returns(Metrics& metrics, std::span<const double> series, const MetricSettings& settings) {
    const Returns returns(series, settings);
    metrics["returns.mean_bar"] = returns.mean();
    metrics["returns.stddev_bar"] = returns.stddev();
    metrics["returns.best_bar"] = returns.best();
    metrics["returns.worst_bar"] = returns.worst();
    metrics["returns.positive_bars_pct"] = percent_of(returns.positive(), series.size());
    metrics["returns.skewness"] = returns.skewness();
    metrics["returns.kurtosis"] = returns.kurtosis();
    metrics["returns.annualized_mean_pct"] = percent(returns.annual_mean());
    metrics["returns.annualized_volatility_pct"] = percent(returns.annual_volatility());
    metrics["risk_adjusted.sharpe"] = returns.sharpe();
    metrics["risk_adjusted.sortino"] = returns.sortino();
    metrics["risk_adjusted.omega"] = returns.omega();
    metrics["risk_adjusted.probabilistic_sharpe"] =
        probabilistic_sharpe(returns.sharpe_estimate(), settings.bars_per_year, 0.0);

    Ranked ranked(series);
    metrics["returns.median_bar"] = ranked.median();
    metrics["returns.var_95"] = ranked.value_at_risk(0.95);
    metrics["returns.cvar_95"] = ranked.conditional_value_at_risk(0.95);
    metrics["returns.tail_ratio"] = ranked.tail_ratio();
}

void add_growth(Metrics& metrics, const RunSlice& run, const MetricSettings& settings) {
    const Growth growth(run.equity, run.initial_equity, settings);
    const Drawdowns drawdowns(drawdown_segments(run.equity));
    const double ulcer = ulcer_index(run.equity);
    metrics["run.final_equity"] = growth.final_equity();
    metrics["returns.total"] = growth.total();
    metrics["returns.total_pct"] = percent(growth.total());
    metrics["returns.cagr_pct"] = percent(growth.annual());
    metrics["risk_adjusted.calmar"] = growth.calmar(drawdowns);
    metrics["risk_adjusted.ulcer_index"] = ulcer;
    metrics["risk_adjusted.ulcer_performance_index"] = growth.ulcer_performance(ulcer);
    metrics["drawdown.max"] = drawdowns.deepest;
    metrics["drawdown.max_pct"] = percent(drawdowns.deepest);
    metrics["drawdown.max_duration_bars"] = real(drawdowns.longest);
    metrics["drawdown.avg"] = drawdowns.average_depth();
    metrics["drawdown.avg_pct"] = percent(drawdowns.average_depth());
    metrics["drawdown.avg_duration_bars"] = drawdowns.average_duration();
    metrics["drawdown.count"] = real(drawdowns.count);
    metrics["drawdown.time_in_drawdown_pct"] = percent_of(drawdowns.underwater, run.equity.size());
    metrics["drawdown.recovery_factor"] = growth.recovery_factor(drawdowns);
}

void add_trades(Metrics& metrics, const RunSlice& run, std::optional<double> seconds_per_bar) {
    const Blotter blotter(run.fills, run.equity.size(), run.first_bar, run.positions);
    const Trades trades(blotter.trades);
    metrics["trades.total"] = real(trades.total());
    metrics["trades.wins"] = real(trades.wins());
    metrics["trades.losses"] = real(trades.losses());
    metrics["trades.flat"] = real(trades.flat());
    metrics["trades.long_trades"] = real(trades.longs());
    metrics["trades.short_trades"] = real(trades.shorts());
    metrics["trades.total_fills"] = real(run.fills.size());
    metrics["trades.max_consecutive_wins"] = real(trades.consecutive_wins());
    metrics["trades.max_consecutive_losses"] = real(trades.consecutive_losses());
    metrics["trades.exposure_pct"] = percent_of(blotter.exposed_bars, run.equity.size());
    metrics["trades.win_rate_pct"] = mean_of(100.0 * real(trades.wins()), trades.total());
    metrics["trades.profit_factor"] = trades.profit_factor();
    metrics["trades.payoff_ratio"] = trades.payoff_ratio();
    metrics["trades.expectancy"] = trades.expectancy();
    metrics["trades.kelly_fraction"] = trades.kelly_fraction();
    metrics["trades.average_win"] = trades.average_win();
    metrics["trades.average_loss"] = trades.average_loss();
    metrics["trades.largest_win"] = trades.largest_win();
    metrics["trades.largest_loss"] = trades.largest_loss();
    metrics["trades.average_return_pct"] = percent(trades.average_return());
    metrics["trades.average_bars"] = trades.average_bars();
    metrics["trades.min_bars"] = real(trades.min_bars());
    metrics["trades.max_bars"] = real(trades.max_bars());
    if (!seconds_per_bar || trades.total() == 0) return;
    metrics["trades.average_seconds"] = *seconds_per_bar * *trades.average_bars();
    metrics["trades.min_seconds"] = *seconds_per_bar * real(*trades.min_bars());
    metrics["trades.max_seconds"] = *seconds_per_bar * real(*trades.max_bars());
}

// Counts are far below what a real holds exactly, unless someone made them up.
std::uint64_t whole(double count) {
    return count < 0x1p64 ? static_cast<std::uint64_t>(count) : std::numeric_limits<std::uint64_t>::max();
}

}  // namespace

Metrics::Metrics() {
    for (std::size_t i = 0; i < kMetrics.size(); ++i) {
        if (kMetrics[i].is_always_there()) values_[i] = 0.0;
    }
}

Metrics metrics_of(const RunSlice& run, const MetricSettings& settings) {
    Metrics metrics;
    metrics["run.bars"] = real(run.equity.size());
    metrics["run.initial_equity"] = run.initial_equity;
    metrics["run.ruin_bar"] = real(run.ruin_bar);
    metrics["run.bars_per_year"] = settings.bars_per_year;
    metrics["run.risk_free_rate"] = settings.risk_free_rate;
    add_returns(metrics, per_bar_returns(run.equity, run.initial_equity), settings);
    add_growth(metrics, run, settings);
    add_trades(metrics, run, settings.seconds_per_bar);
    return metrics;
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
        sections[row.section()].emplace(row.name(), row.is_count() ? Json(whole(*value)) : Json(*value));
    }
    Json::Object document;
    for (auto& [name, section] : sections) document.emplace(name, std::move(section));
    return document;
}

}  // namespace torvex
