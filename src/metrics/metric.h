// The metrics of a run, in one table: the document of a run, its JSON form, the names that users write and
// every ranking go by it.
#pragma once

#include <algorithm>
#include <array>
#include <string_view>

#include "base/error.h"
#include "metrics/run_facts.h"

namespace torvex {

enum class Better : std::uint8_t { higher, lower, neither };

struct MetricRow {
    std::string_view key;  // the section of the document, a dot and the name
    Better better;
    bool is_count;                      // a whole number
    bool is_money;                      // which counts what an account has made before
    MaybeReal (*value)(RunFacts& run);  // nothing where it is undefined

    // A formula takes the facts of a run, and gives a count, money or a real: for certain, or where it is defined.
    template <class Formula>
    consteval MetricRow(std::string_view key, Better better, Formula)
        : key(key),
          better(better),
          is_count(gives_count<Formula>),
          is_money(gives_money<Formula>),
          value(given_by<Formula>) {}

    std::string_view section() const { return key.substr(0, key.find('.')); }
    std::string_view name() const { return key.substr(key.find('.') + 1); }

private:
    using Count = std::uint64_t;
    template <class Formula, class Given = std::invoke_result_t<Formula, RunFacts&>>
    static constexpr bool gives_count =
        std::is_same_v<Given, Count> || std::is_same_v<Given, std::optional<Count>>;
    template <class Formula>
    static constexpr bool gives_money = std::is_same_v<std::invoke_result_t<Formula, RunFacts&>, Money>;

    template <class Formula>
    static MaybeReal given_by(RunFacts& run) {
        if constexpr (gives_count<Formula>) {
            const std::optional<Count> count = Formula()(run);
            return count ? MaybeReal(static_cast<double>(*count)) : MaybeReal();
        } else if constexpr (gives_money<Formula>) {
            return Formula()(run).amount;
        } else {
            return Formula()(run);
        }
    }
};

inline constexpr auto kMetrics = [] {
    using enum Better;
    using Run = RunFacts;
    return std::to_array<MetricRow>({
        {"run.bars", neither, [](Run& run) { return run.bars(); }},
        // Known to whoever built the strategy, and to no report.
        {"run.warmup_bars", neither, [](Run&) { return std::optional<std::uint64_t>(); }},
        {"run.initial_equity", neither, [](Run& run) { return run.money(run.slice().initial_equity); }},
        {"run.final_equity", higher, [](Run& run) { return run.money(run.growth().final_equity()); }},
        {"run.ruin_bar", neither, [](Run& run) { return run.slice().ruin_bar; }},
        {"run.bars_per_year", neither, [](Run& run) { return run.settings().bars_per_year; }},
        {"run.risk_free_rate", neither, [](Run& run) { return run.settings().risk_free_rate; }},

        {"returns.total", higher, [](Run& run) { return run.growth().total(); }},
        {"returns.total_pct", higher, [](Run& run) { return percent(run.growth().total()); }},
        {"returns.cagr_pct", higher, [](Run& run) { return percent(run.growth().annual()); }},
        {"returns.mean_bar", higher, [](Run& run) { return run.returns().mean(); }},
        {"returns.median_bar", higher, [](Run& run) { return run.ranked_returns().median(); }},
        {"returns.stddev_bar", lower, [](Run& run) { return run.returns().stddev(); }},
        {"returns.best_bar", higher, [](Run& run) { return run.returns().best(); }},
        {"returns.worst_bar", higher, [](Run& run) { return run.returns().worst(); }},
        {"returns.positive_bars_pct", higher,
         [](Run& run) { return percent_of(run.returns().positive(), run.bars()); }},
        {"returns.skewness", neither, [](Run& run) { return run.returns().skewness(); }},
        {"returns.kurtosis", neither, [](Run& run) { return run.returns().kurtosis(); }},
        {"returns.var_95", lower, [](Run& run) { return run.ranked_returns().value_at_risk(0.95); }},
        {"returns.cvar_95", lower,
         [](Run& run) { return run.ranked_returns().conditional_value_at_risk(0.95); }},
        {"returns.tail_ratio", higher, [](Run& run) { return run.ranked_returns().tail_ratio(); }},
        {"returns.annualized_mean_pct", higher, [](Run& run) { return percent(run.returns().annual_mean()); }},
        {"returns.annualized_volatility_pct", lower,
         [](Run& run) { return percent(run.returns().annual_volatility()); }},

        {"risk_adjusted.sharpe", higher, [](Run& run) { return run.returns().sharpe(); }},
        {"risk_adjusted.sortino", higher, [](Run& run) { return run.returns().sortino(); }},
        {"risk_adjusted.calmar", higher, [](Run& run) { return run.growth().calmar(run.drawdowns()); }},
        {"risk_adjusted.omega", higher, [](Run& run) { return run.returns().omega(); }},
        {"risk_adjusted.ulcer_index", lower, [](Run& run) { return run.ulcer_index(); }},
        {"risk_adjusted.ulcer_performance_index", higher,
         [](Run& run) { return run.growth().ulcer_performance(run.ulcer_index()); }},
        {"risk_adjusted.probabilistic_sharpe", higher,
         [](Run& run) {
             return probabilistic_sharpe(run.returns().sharpe_estimate(), run.settings().bars_per_year, 0.0);
         }},

        {"drawdown.max", lower, [](Run& run) { return run.drawdowns().deepest; }},
        {"drawdown.max_pct", lower, [](Run& run) { return percent(run.drawdowns().deepest); }},
        {"drawdown.max_duration_bars", lower, [](Run& run) { return run.drawdowns().longest; }},
        {"drawdown.avg", lower, [](Run& run) { return run.drawdowns().average_depth(); }},
        {"drawdown.avg_pct", lower, [](Run& run) { return percent(run.drawdowns().average_depth()); }},
        {"drawdown.avg_duration_bars", lower, [](Run& run) { return run.drawdowns().average_duration(); }},
        {"drawdown.count", neither, [](Run& run) { return run.drawdowns().count; }},
        {"drawdown.time_in_drawdown_pct", lower,
         [](Run& run) { return percent_of(run.drawdowns().underwater, run.bars()); }},
        {"drawdown.recovery_factor", higher,
         [](Run& run) { return run.growth().recovery_factor(run.drawdowns()); }},

        {"trades.total", neither, [](Run& run) { return run.trades().total(); }},
        {"trades.wins", neither, [](Run& run) { return run.trades().wins(); }},
        {"trades.losses", neither, [](Run& run) { return run.trades().losses(); }},
        {"trades.flat", neither, [](Run& run) { return run.trades().flat(); }},
        {"trades.long_trades", neither, [](Run& run) { return run.trades().longs(); }},
        {"trades.short_trades", neither, [](Run& run) { return run.trades().shorts(); }},
        {"trades.total_fills", neither, [](Run& run) { return std::uint64_t{run.slice().fills.size()}; }},
        {"trades.max_consecutive_wins", neither, [](Run& run) { return run.trades().consecutive_wins(); }},
        {"trades.max_consecutive_losses", neither, [](Run& run) { return run.trades().consecutive_losses(); }},
        {"trades.exposure_pct", neither, [](Run& run) { return percent_of(run.exposed_bars(), run.bars()); }},
        {"trades.win_rate_pct", higher, [](Run& run) { return run.trades().win_rate_pct(); }},
        {"trades.profit_factor", higher, [](Run& run) { return run.trades().profit_factor(); }},
        {"trades.payoff_ratio", higher, [](Run& run) { return run.trades().payoff_ratio(); }},
        {"trades.expectancy", higher, [](Run& run) { return run.money(run.trades().expectancy()); }},
        {"trades.kelly_fraction", higher, [](Run& run) { return run.trades().kelly_fraction(); }},
        {"trades.average_win", higher, [](Run& run) { return run.money(run.trades().average_win()); }},
        {"trades.average_loss", higher, [](Run& run) { return run.money(run.trades().average_loss()); }},
        {"trades.largest_win", higher, [](Run& run) { return run.money(run.trades().largest_win()); }},
        {"trades.largest_loss", higher, [](Run& run) { return run.money(run.trades().largest_loss()); }},
        {"trades.average_return_pct", higher, [](Run& run) { return percent(run.trades().average_return()); }},
        {"trades.average_bars", neither, [](Run& run) { return run.trades().average_bars(); }},
        {"trades.min_bars", neither, [](Run& run) { return run.trades().min_bars(); }},
        {"trades.max_bars", neither, [](Run& run) { return run.trades().max_bars(); }},
        {"trades.average_seconds", neither, [](Run& run) { return run.seconds(run.trades().average_bars()); }},
        {"trades.min_seconds", neither, [](Run& run) { return run.seconds(run.trades().min_bars()); }},
        {"trades.max_seconds", neither, [](Run& run) { return run.seconds(run.trades().max_bars()); }},

        {"costs.total_commission", lower, [](Run& run) { return run.money(run.cost(&CostsPaid::commission)); }},
        {"costs.total_slippage_cost", lower,
         [](Run& run) { return run.money(run.cost(&CostsPaid::slippage)); }},
        {"costs.cost_drag_pct", lower, [](Run& run) { return percent(run.cost_drag()); }},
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
Result<std::vector<Metric>> find_metrics(std::span<const std::string> names);

}  // namespace torvex
