// The metrics of a run, in one table: the document of a run, its JSON form, the names that users write and
// every ranking go by it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

#include "base/error.h"

namespace torvex {

enum class MetricKind : std::uint8_t {
    count,        // a whole number
    real,         // a number
    maybe_count,  // the same where they are defined
    maybe_real,
};

enum class Better : std::uint8_t { higher, lower, neither };

struct MetricRow {
    std::string_view key;  // the section of the document, a dot and the name
    MetricKind kind;
    Better better;

    std::string_view section() const { return key.substr(0, key.find('.')); }
    std::string_view name() const { return key.substr(key.find('.') + 1); }
    bool is_count() const { return kind == MetricKind::count || kind == MetricKind::maybe_count; }
    bool is_always_there() const { return kind == MetricKind::count || kind == MetricKind::real; }
};

inline constexpr auto kMetrics = [] {
    using enum MetricKind;
    using enum Better;
    return std::to_array<MetricRow>({
        {"run.bars", count, neither},
        {"run.warmup_bars", maybe_count, neither},
        {"run.initial_equity", real, neither},
        {"run.final_equity", real, higher},
        {"run.ruin_bar", maybe_count, neither},
        {"run.bars_per_year", real, neither},
        {"run.risk_free_rate", real, neither},
        {"returns.total", real, higher},
        {"returns.total_pct", real, higher},
        {"returns.cagr_pct", maybe_real, higher},
        {"returns.mean_bar", real, higher},
        {"returns.median_bar", real, higher},
        {"returns.stddev_bar", real, lower},
        {"returns.best_bar", real, higher},
        {"returns.worst_bar", real, higher},
        {"returns.positive_bars_pct", real, higher},
        {"returns.skewness", maybe_real, neither},
        {"returns.kurtosis", maybe_real, neither},
        {"returns.var_95", real, lower},
        {"returns.cvar_95", real, lower},
        {"returns.tail_ratio", maybe_real, higher},
        {"returns.annualized_mean_pct", real, higher},
        {"returns.annualized_volatility_pct", real, lower},
        {"risk_adjusted.sharpe", maybe_real, higher},
        {"risk_adjusted.sortino", maybe_real, higher},
        {"risk_adjusted.calmar", maybe_real, higher},
        {"risk_adjusted.omega", maybe_real, higher},
        {"risk_adjusted.ulcer_index", real, lower},
        {"risk_adjusted.ulcer_performance_index", maybe_real, higher},
        {"risk_adjusted.probabilistic_sharpe", maybe_real, higher},
        {"drawdown.max", real, lower},
        {"drawdown.max_pct", real, lower},
        {"drawdown.max_duration_bars", count, lower},
        {"drawdown.avg", maybe_real, lower},
        {"drawdown.avg_pct", maybe_real, lower},
        {"drawdown.avg_duration_bars", maybe_real, lower},
        {"drawdown.count", count, neither},
        {"drawdown.time_in_drawdown_pct", real, lower},
        {"drawdown.recovery_factor", maybe_real, higher},
        {"trades.total", count, neither},
        {"trades.wins", count, neither},
        {"trades.losses", count, neither},
        {"trades.flat", count, neither},
        {"trades.long_trades", count, neither},
        {"trades.short_trades", count, neither},
        {"trades.total_fills", count, neither},
        {"trades.max_consecutive_wins", count, neither},
        {"trades.max_consecutive_losses", count, neither},
        {"trades.exposure_pct", real, neither},
        {"trades.win_rate_pct", maybe_real, higher},
        {"trades.profit_factor", maybe_real, higher},
        {"trades.payoff_ratio", maybe_real, higher},
        {"trades.expectancy", maybe_real, higher},
        {"trades.kelly_fraction", maybe_real, higher},
        {"trades.average_win", maybe_real, higher},
        {"trades.average_loss", maybe_real, higher},
        {"trades.largest_win", maybe_real, higher},
        {"trades.largest_loss", maybe_real, higher},
        {"trades.average_return_pct", maybe_real, higher},
        {"trades.average_bars", maybe_real, neither},
        {"trades.min_bars", maybe_count, neither},
        {"trades.max_bars", maybe_count, neither},
        {"trades.average_seconds", maybe_real, neither},
        {"trades.min_seconds", maybe_real, neither},
        {"trades.max_seconds", maybe_real, neither},
        {"costs.total_commission", maybe_real, lower},
        {"costs.total_slippage_cost", maybe_real, lower},
        {"costs.cost_drag_pct", maybe_real, lower},
    });
}();

// One of them, by its place in the table. Code writes keys, and a key that the table lacks does not compile.
class Metric {
public:
    consteval Metric(const char* key)
        : place_(std::ranges::find(kMetrics, std::string_view(key), &MetricRow::key) - kMetrics.begin()) {
        if (place_ == kMetrics.size()) throw "no such metric";
    }
    constexpr explicit Metric(std::size_t place) : place_(place) {}

    constexpr std::size_t place() const { return place_; }
    constexpr const MetricRow& row() const { return kMetrics[place_]; }
    bool operator==(const Metric&) const = default;

private:
    std::size_t place_;
};

// The metric that a user names by its key, or by its name alone where only one section has it.
Result<Metric> find_metric(std::string_view name);

}  // namespace torvex
