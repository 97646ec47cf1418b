#include "python/src/registry.h"

#include <map>

#include "python/src/constructors/families.h"
#include "python/src/handles/handles.h"
#include "python/src/report/report_classes.h"
#include "python/src/strategies/builders.h"
#include "python/src/strategies/families.h"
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
    row<Order>(),
    row<Size>(),
    row<SingleAssetBuilder>(),
    row<PairsBuilder>(),
    row<MultiAssetBuilder>(),
    row<PortfolioBuilder>(),
    row<BasketBuilder>(),
    row<Selection>(),
    row<RunReport>(),
    row<Rejected>(),
    row<Fill>(),
    row<ChildFill>(),
    row<Attribution>(),
    row<CostConfig>(),
};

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
    "sharpe_of sortino_of volatility_of max_drawdown_of calmar_of "
    "_rebuild_schema _rebuild_snapshot _rebuild_size _rebuild_order _rebuild_run_report";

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

constexpr Functions (*kFamilies[])() = {
    leaf_functions,        average_functions, statistic_functions,        oscillator_functions,
    bar_functions,         channel_functions, calendar_functions,         logic_functions,
    bar_builder_functions, overlay_functions, computed_overlay_functions, sizing_functions,
    selection_functions,   preset_functions,  metric_functions,           rebuild_functions,
};

Functions functions_in_order() {
    std::map<std::string_view, PyMethodDef> by_name;
    for (const auto family : kFamilies) {
        for (const PyMethodDef& function : family()) by_name.emplace(function.ml_name, function);
    }
    Functions ordered;
    for (std::string_view names = kFunctionOrder; !names.empty();) {
        const auto end = std::min(names.find(' '), names.size());
        const std::string_view name = names.substr(0, end);
        const auto function = by_name.extract(name);
        if (function.empty())
            throw InvariantFailure(fill("kFunctionOrder names {}, which is in no family", name));
        ordered.push_back(function.mapped());
        names.remove_prefix(std::min(end + 1, names.size()));
    }
    if (!by_name.empty()) throw InvariantFailure(fill("{} is not in kFunctionOrder", by_name.begin()->first));
    return ordered;
}

}  // namespace

std::span<const RegisteredClass> registered_classes() { return kClasses; }

std::span<PyMethodDef> registered_functions() {
    static Functions& functions = *new Functions(functions_in_order());  // function objects point into it
    return functions;
}

}  // namespace torvex::python
