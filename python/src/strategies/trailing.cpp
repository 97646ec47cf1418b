// Indicators that tell how a strategy has done lately.
#include "strategies/trailing.h"

#include "python/src/strategies/builders.h"

namespace torvex::python {
namespace {

ShadowRun take_run(Arguments& arguments) {
    const auto strategy = arguments.take<Shared<SingleAssetBuilder>>();
    return ShadowRun(*strategy->build(ShadowRun::opening_equity), strategy->symbol);
}

// The strategy and the period, followed by so many numbers.
template <auto metric>
struct Metric;
template <class... Numbers, TrailingMetric (*metric)(ShadowRun, std::uint64_t, Numbers...)>
struct Metric<metric> {
    static AnySource of(Arguments& arguments) {
        ShadowRun run = take_run(arguments);
        const auto period = arguments.take<std::uint64_t>();
        const std::tuple numbers{arguments.take<Numbers>()...};  // in braces, so from left to right
        return std::apply(
            [&](auto... number) { return value_or_raise(metric(std::move(run), period, number...)); }, numbers);
    }
};

// What the documentation of every metric ends with.
const std::string on_its_own =
    "\n\nThe strategy trades on a paper account of its own, bar by bar, as the indicator is fed snapshots. None until\n"
    "`period` bars have passed.";

}  // namespace

Functions trailing_functions() {
    return {
        function<"sharpe_of", "strategy, period, bars_per_year, risk_free_rate=0.0", Metric<sharpe_of>::of>(
            "The annual Sharpe ratio of a `Strategy` over the last `period` bars." + on_its_own),
        function<"sortino_of", "strategy, period, bars_per_year, risk_free_rate=0.0", Metric<sortino_of>::of>(
            "The annual Sortino ratio of a `Strategy` over the last `period` bars: its return over the deviation of\n"
            "the losing bars." +
            on_its_own),
        function<"volatility_of", "strategy, period, bars_per_year", Metric<volatility_of>::of>(
            "The annual volatility of a `Strategy` over the last `period` bars." + on_its_own),
        function<"max_drawdown_of", "strategy, period", Metric<max_drawdown_of>::of>(
            "The largest fall of a `Strategy` from its peak within the last `period` bars, as a share of the peak." +
            on_its_own),
        function<"calmar_of", "strategy, period, bars_per_year", Metric<calmar_of>::of>(
            "The annual return of a `Strategy` over the last `period` bars, divided by its largest fall in them." +
            on_its_own),
    };
}

}  // namespace torvex::python
