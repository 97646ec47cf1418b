// Bands around a series.
#include "indicators/recipes.h"
#include "python/src/constructors/families.h"

namespace torvex::python {
namespace {

// Builds handles for bands around a series, each a group of named lines instead of one value. The
// constructors take their arguments in the order of the Python signature, refuse a period of 0,
// and only then build. Bollinger wraps a single core with multi, while Keltner and Donchian pair
// band_lines with what a recipe makes of two chains.
AnyMulti bollinger(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    const auto k = arguments.take<double>();
    check_periods({period});
    return multi(make::bollinger(period, k), lifted(std::move(source)));
}

AnyMulti keltner(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    // Declarators are initialised from left to right, so ema_period gets the earlier argument.
    // Swapped, the defaults 20 and 10 would change places unnoticed.
    const auto ema_period = arguments.take<std::uint64_t>(), atr_period = arguments.take<std::uint64_t>();
    const auto multiplier = arguments.take<double>();
    check_periods({ema_period, atr_period});
    // The recipe needs the bars as well as the source; the empty argument to atoms_of stands for a
    // call without `source=`.
    return {band_lines,
            torvex::keltner(AnySource(require_candle_source(std::move(source))),
                            over(make::current(), atoms_of({})), ema_period, atr_period, multiplier)};
}

AnyMulti donchian(Arguments& arguments) {
    AnySource high = lifted(arguments.take<AnySource>()), low = lifted(arguments.take<AnySource>());
    const auto period = arguments.take<std::uint64_t>();
    check_periods({period});
    return {band_lines, torvex::donchian(std::move(high), std::move(low), period)};
}

}  // namespace

Functions channel_functions() {
    return {
        function<"bollinger", "source, period=20, k=2.0", bollinger>(
            "Bollinger bands of `source`: {upper, middle, lower}, `k` stddevs wide."),
        function<"keltner", "source, ema_period=20, atr_period=10, multiplier=2.0", keltner>(
            "Keltner channels around an EMA of `source`: {upper, middle, lower}."),
        function<"donchian", "high, low, period=20", donchian>(
            "Donchian channel from a `high` source and a `low` source: {upper, middle,\n"
            "lower}. Both sources must be rooted in the same domain; `period` defaults to\n"
            "a 20-bar breakout."),
    };
}

}  // namespace torvex::python
