// Indicators of whole bars.
#include "python/src/constructors/families.h"

namespace torvex::python {
namespace {

template <make::OfBars maker>
AnySource over_bars(Arguments& arguments) {
    return over(maker(), bars_of(take_atoms(arguments)));
}

// The arguments of those that have a period: a wrong source is reported before a period of 0.
struct PeriodAndBars {
    explicit PeriodAndBars(Arguments& arguments)
        : period(arguments.take<std::uint64_t>()), bars(bars_of(take_atoms(arguments))) {
        check_periods({period});
    }
    std::uint64_t period;
    Carrier<Candle> bars;
};
template <make::OfBarsAndPeriod maker>
AnySource over_bars_and_period(Arguments& arguments) {
    PeriodAndBars given(arguments);
    return over(maker(given.period), std::move(given.bars));
}
template <make::LinesOfBars maker>
AnyMulti multi_over_bars(Arguments& arguments) {
    PeriodAndBars given(arguments);
    return multi(maker(given.period), std::move(given.bars));
}

AnySource sar(Arguments& arguments) {
    const auto step = arguments.take<double>(), max = arguments.take<double>();
    AnyAtomSource atoms = atoms_of(take_atoms(arguments));
    return over(value_or_raise(make::sar(step, max)), over(make::current(), std::move(atoms)));
}

// What the documentation of every function here ends with.
const std::string of_whose_bars =
    "\n\nIt reads the bars that it is fed, and with `source=pick(\"BTC\")` those of one of several\n"
    "symbols.";

}  // namespace

Functions bar_functions() {
    return {
        function<"atr", "period=14, source=None", over_bars_and_period<make::atr>>(
            "Average true range over `period` (Wilder's 14 by default; consumes the full\nbar)." +
            of_whose_bars),
        function<"parkinson", "period, source=None", over_bars_and_period<make::parkinson>>(
            "Parkinson high/low range volatility estimator over `period`." + of_whose_bars),
        function<"garman_klass", "period, source=None", over_bars_and_period<make::garman_klass>>(
            "Garman-Klass OHLC volatility estimator over `period`." + of_whose_bars),
        function<"rogers_satchell", "period, source=None", over_bars_and_period<make::rogers_satchell>>(
            "Rogers-Satchell drift-independent OHLC volatility estimator over `period`." + of_whose_bars),
        function<"mfi", "period=14, source=None", over_bars_and_period<make::mfi>>(
            "Money-flow index over `period` (14 by default; consumes the full bar), from 0 to 100. It\n"
            "is 100 where no price has fallen, also in a market that stands still." +
            of_whose_bars),
        function<"williams_r", "period=14, source=None", over_bars_and_period<make::williams_r>>(
            "Williams %R over `period` (14 by default; consumes the full bar)." + of_whose_bars),
        function<"obv", "source=None", over_bars<make::obv>>(
            "On-balance volume (cumulative; reset to re-anchor)." + of_whose_bars),
        function<"vwap", "period, source=None", over_bars_and_period<make::vwap>>(
            "Volume-weighted average price over `period` (rolling)." + of_whose_bars),
        function<"ad", "source=None", over_bars<make::ad>>(
            "Chaikin accumulation/distribution line (cumulative)." + of_whose_bars),
        function<"true_range", "source=None", over_bars<make::true_range>>("True range of the current bar." +
                                                                           of_whose_bars),
        function<"adx", "period=14, source=None", multi_over_bars<make::adx>>(
            "Average directional index: {plus_di, minus_di, adx} (Wilder's 14 by default)." + of_whose_bars +
            leads_to_lines),
        function<"dmi", "period=14, source=None", multi_over_bars<make::dmi>>(
            "Directional movement index: {plus_di, minus_di} (Wilder's 14 by default)." + of_whose_bars +
            leads_to_lines),
        function<"aroon", "period=14, source=None", multi_over_bars<make::aroon>>(
            "Aroon indicator: {up, down, oscillator} (14 by default)." + of_whose_bars + leads_to_lines),
        function<"sar", "step=0.02, max=0.2, source=None", sar>(
            "Parabolic SAR. `step` is the acceleration increment, `max` its cap." + of_whose_bars),
    };
}

}  // namespace torvex::python
