// The functions over an equity curve.
#include "metrics/growth.h"
#include "metrics/returns.h"
#include "python/src/metrics/arguments.h"
#include "python/src/metrics/metric_classes.h"

namespace torvex::python {
namespace {

std::vector<double> returns(Arguments& arguments) {
    // values() is a span into the Column, so the Column stays in a local for as long as the span
    // is used. This also makes sure that the curve is taken before the initial equity.
    const auto curve = arguments.take<Column>();
    return per_bar_returns(curve.values(), arguments.take<double>());
}
std::vector<DrawdownSegment> segments(Arguments& arguments) {
    // The temporary Column lives until the end of the full expression, which is long enough: the
    // segments hold bar numbers and ratios, and nothing that points into the curve.
    return drawdown_segments(arguments.take<Column>().values());
}
double ulcer(Arguments& arguments) { return ulcer_index(arguments.take<Column>().values()); }

// equity_curve, initial_equity and settings
template <auto number, auto take_settings>
auto of_growth(Arguments& arguments) {
    // Takes the arguments in the order of the Python signature: curve, initial equity, then
    // whatever take_settings reads, which is nothing for no_settings. The Column must outlive both
    // the Growth and the call of `number`, since each is given a span into it.
    const auto curve = arguments.take<Column>();
    const auto initial_equity = arguments.take<double>();
    return number(Growth(curve.values(), initial_equity, take_settings(arguments)), curve.values());
}

// The curve is unused here, but the parameter keeps the signature that of_growth calls.
double total(const Growth& growth, std::span<const double>) { return growth.total(); }
// An example: 100 that grows to 121 in 504 bars at 252 a year has run for 2 years, so the result
// is 1.21**(1/2) - 1 = 0.10, while the total is 0.21.
MaybeReal annual(const Growth& growth, std::span<const double>) { return growth.annual(); }
// The drawdowns are found here and not in of_growth, so that metrics without need of them do not
// pay for the search. A yearly growth of 0.10 over a deepest drawdown of 0.2 gives 0.5.
MaybeReal calmar(const Growth& growth, std::span<const double> equity) {
    return growth.calmar(Drawdowns(equity));
}
// Sets the total gain, not that of a year, against the drawdown, which is why its entry below
// needs no bars_per_year: 0.21 over 0.2 gives 1.05.
MaybeReal recovery(const Growth& growth, std::span<const double> equity) {
    return growth.recovery_factor(Drawdowns(equity));
}
MaybeReal ulcer_performance(const Growth& growth, std::span<const double> equity) {
    return growth.ulcer_performance(ulcer_index(equity));
}

}  // namespace

// The second string of each entry names the arguments in the order in which the function takes
// them. Changing a settings reader, as from take_year to take_rate_and_year, means changing that
// string as well.
Functions equity_functions() {
    return {
        function<"per_bar_returns", "equity_curve, initial_equity", returns>(
            "The return of each bar, as a fraction of the equity before it. 0.0 after an equity of zero."),
        function<"drawdown_segments", "equity_curve", segments>(
            "The `DrawdownSegment`s of the curve, in order. The last may still be open. The equity before the\n"
            "first bar is no part of the curve."),
        function<"total_return", "equity_curve, initial_equity", of_growth<total, no_settings>>(
            "What the last equity has gained on `initial_equity`, as a fraction of it. 0.0 where that is zero."),
        function<"cagr", "equity_curve, initial_equity, bars_per_year", of_growth<annual, take_year>>(
            "The compound growth of a year, as a fraction: (last / initial)**(1 / years) - 1, where a curve of n\n"
            "bars lasts n / `bars_per_year` years. None for an empty curve, and for one that starts at or below\n"
            "zero or ends below it."),
        function<"calmar", "equity_curve, initial_equity, bars_per_year", of_growth<calmar, take_year>>(
            "`cagr` over the deepest drawdown. None where there is no drawdown or no `cagr`."),
        function<"ulcer_index", "equity_curve", ulcer>(
            "How far the curve lies below its highest point so far, as a fraction: the root of the mean square over\n"
            "all n bars. 0.0 for a curve that never falls."),
        function<"ulcer_performance_index", "equity_curve, initial_equity, risk_free_rate, bars_per_year",
                 of_growth<ulcer_performance, take_rate_and_year>>(
            "`cagr` above the annual `risk_free_rate`, over `ulcer_index`. None where that is zero or there is no\n"
            "`cagr`."),
        function<"recovery_factor", "equity_curve, initial_equity", of_growth<recovery, no_settings>>(
            "`total_return` over the deepest drawdown. None where there is no drawdown."),
    };
}

}  // namespace torvex::python
