#include "python/src/registry.h"

#include <map>

#include "python/src/constructors/families.h"
#include "python/src/handles/handles.h"
#include "python/src/metrics/metric_classes.h"
#include "python/src/report/report_classes.h"
#include "python/src/sources/clients.h"
#include "python/src/spec/documents.h"
#include "python/src/strategies/builders.h"
#include "python/src/sweep/optimize.h"
#include "python/src/sweep/score_classes.h"
#include "python/src/sweep/sweep_classes.h"
#include "python/src/sweep/walk_forward_classes.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

template <class T>
constexpr RegisteredClass row() {
    return {class_row<T>, class_of<T>};
}

constexpr RegisteredClass kClasses[] = {
    row<Candle>(),
    row<SchemaPtr>(),
    row<OpenSchema>(),
    row<OverlayInfo>(),
    row<Atom>(),
    row<Frequency>(),
    row<Selector>(),
    row<Snapshot>(),
    row<AtomSource>(),
    row<AnySource>(),
    row<AnySignal>(),
    row<AnyStrSource>(),
    row<AnyMulti>(),
    row<AnySharedMulti>(),
    row<PaperWallet>(),
    row<OkxWallet>(),
    row<CoinbaseWallet>(),
    row<KrakenWallet>(),
    row<Fill>(),
    row<Size>(),
    row<SingleAssetBuilder>(),
    row<PairsBuilder>(),
    row<MultiAssetBuilder>(),
    row<PortfolioBuilder>(),
    row<BasketBuilder>(),
    row<Selection>(),
    row<RunReport>(),
    row<RunState>(),
    row<Rejected>(),
    row<BarFill>(),
    row<ChildFill>(),
    row<Attribution>(),
    row<Binance>(),
    row<Okx>(),
    row<Kraken>(),
    row<Coinbase>(),
    row<Yahoo>(),
    row<CoinGecko>(),
    row<BinanceVision>(),
    row<BinanceFutures>(),
    row<CostConfig>(),
    row<MonteCarloConfig>(),
    row<StrategySpec>(),
    row<SweepResult>(),
    row<SweepRow>(),
    row<WalkForwardResult>(),
    row<WalkForwardFold>(),
    row<PanelWalkForwardResult>(),
    row<PanelFold>(),
    row<PanelShrinkage>(),
    row<Decomposition>(),
    row<ScoreTable>(),
    row<PanelBreadth>(),
    row<DemeanedScore>(),
    row<MemberComposite>(),
    row<DocumentCheck>(),
    row<SpecHole>(),
};
constexpr RegisteredClass kMetricClasses[] = {row<Trade>(), row<DrawdownSegment>()};

// The names of all functions, in the order in which the module lists them.
constexpr std::string_view kFunctionOrder =
    "open high low close volume typical median identity value value_str sma ema rma wma hma rsi stddev skewness "
    "kurtosis zscore correlation covariance beta percentile percentile_rank bars_since bars_since_high bars_since_low "
    "variance_ratio stochastic cci log exp "
    "atr parkinson garman_klass rogers_satchell mfi williams_r obv vwap ad true_range adx dmi aroon sar macd bollinger "
    "keltner donchian linreg stoch_rsi resample volume_bars dollar_bars latch unstable if_else get get_real get_bool "
    "get_str compute_overlays "
    "year month day hour minute second day_of_week day_of_year week_of_year quarter unix_seconds unix_millis is_weekday "
    "is_weekend pick everything "
    "every never hourly daily weekly monthly quarterly annually vol_target atr_risk "
    "top_bottom threshold quantile buy_and_hold ma_crossover rsi_reversal donchian_breakout keltner_breakout "
    "sharpe_of sortino_of volatility_of max_drawdown_of calmar_of fetch tickers load_spec check_spec "
    "optimize slot_demand slot_demands spec_document_json_schema spec_grammar spec_json_schema spec_tags measure_overlap "
    "evaluate_report _rebuild_schema _rebuild_snapshot _rebuild_size _rebuild_order _rebuild_run_report";
constexpr std::string_view kMetricOrder =
    "_rebuild_trade _rebuild_drawdown_segment per_bar_returns reconstruct_trades drawdown_segments mean_return "
    "median_return stddev_return best_return worst_return positive_bars_ratio skewness kurtosis value_at_risk "
    "conditional_value_at_risk tail_ratio total_return cagr annualized_return annualized_volatility sharpe sortino "
    "calmar omega ulcer_index ulcer_performance_index probabilistic_sharpe probabilistic_sharpe_from_stats "
    "deflated_sharpe deflated_sharpe_from_stats expected_max_sharpe max_drawdown max_drawdown_duration "
    "average_drawdown average_drawdown_duration drawdown_count time_in_drawdown_ratio recovery_factor total_trades "
    "winning_trades losing_trades flat_trades long_trades short_trades max_consecutive_wins max_consecutive_losses "
    "win_rate profit_factor payoff_ratio expectancy kelly_fraction average_win average_loss largest_win largest_loss "
    "average_trade_return average_bars_held min_bars_held max_bars_held exposure_ratio";
constexpr std::string_view kResamplingOrder = "resample_indices resample_index_matrix";

Functions rebuild_functions() {
    return {
        function<"_rebuild_schema", "keys, types", rebuild_schema>("How pickle rebuilds a `Schema`."),
        function<"_rebuild_snapshot", "items", rebuild_snapshot>("How pickle rebuilds a `Snapshot`."),
        function<"_rebuild_size", "kind, value", rebuild_size>("How pickle rebuilds a `Size`."),
        function<"_rebuild_order", "symbol, side, units, price, kind, id, commission, requested_units",
                 rebuild_order>("How pickle rebuilds an `Order`."),
        function<"_rebuild_run_report", "equity_curve, initial_equity, fills, ruin_bar, details=None",
                 rebuild_run_report>("How pickle rebuilds a `RunReport`."),
    };
}

using Family = Functions (*)();
constexpr Family kFamilies[] = {
    leaf_functions,
    average_functions,
    statistic_functions,
    oscillator_functions,
    bar_functions,
    channel_functions,
    calendar_functions,
    logic_functions,
    bar_builder_functions,
    overlay_functions,
    computed_overlay_functions,
    sizing_functions,
    selection_functions,
    preset_functions,
    trailing_functions,
    evaluation_functions,
    source_functions,
    load_functions,
    check_functions,
    overlap_functions,
    grammar_functions,
    optimize_functions,
    rebuild_functions,
};
constexpr Family kMetricFamilies[] = {return_functions, equity_functions, drawdown_functions, trade_functions};
constexpr Family kResamplingFamilies[] = {resampling_functions};

// Function objects point into what this gives, so it is kept for good.
std::vector<PyMethodDef>& functions_in_order(std::string_view names, std::span<const Family> families) {
    std::map<std::string_view, Callable> by_name;
    for (const auto family : families) {
        for (const Callable& function : family()) by_name.emplace(function.ml_name, function);
    }
    auto& ordered = *new std::vector<PyMethodDef>();
    while (!names.empty()) {
        const auto end = std::min(names.find(' '), names.size());
        const std::string_view name = names.substr(0, end);
        const auto function = by_name.extract(name);
        if (function.empty())
            throw InvariantFailure(fill("the order of functions names {}, which is in no family", name));
        ordered.push_back(entry_of(function.mapped()));
        names.remove_prefix(std::min(end + 1, names.size()));
    }
    if (!by_name.empty())
        throw InvariantFailure(fill("{} is not in the order of functions", by_name.begin()->first));
    return ordered;
}

}  // namespace

std::span<const RegisteredClass> registered_classes() { return kClasses; }

std::span<PyMethodDef> registered_functions() {
    static std::vector<PyMethodDef>& functions = functions_in_order(kFunctionOrder, kFamilies);
    return functions;
}

std::span<const Submodule> registered_submodules() {
    static const Submodule submodules[] = {
        {"metrics", kMetricsDoc, kMetricClasses, functions_in_order(kMetricOrder, kMetricFamilies)},
        {"montecarlo", kResamplingDoc, {}, functions_in_order(kResamplingOrder, kResamplingFamilies)},
    };
    return submodules;
}

}  // namespace torvex::python
