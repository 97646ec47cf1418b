// Indicators over bars that are built from the incoming ones.
#include "indicators/parameters.h"
#include "python/src/constructors/families.h"
#include "runtime/candle_over.h"

namespace torvex::python {
namespace {

AnySource over_built_bars(OperatorOf<Candle(Candle)> builder, AnySource inner) {
    Chain<Atom, double> chain = require_candle_source(std::move(inner));
    Chain<Atom, Candle> bars = over(make::current(), Chain<Atom, Atom>(Identity<Atom>()));
    return Chain<Atom, double>(
        CandleOver<Atom, double>(over(std::move(builder), std::move(bars)), std::move(chain)));
}

AnySource resample(Arguments& arguments) {
    const auto every = arguments.take<std::uint64_t>();
    auto inner = arguments.take<AnySource>();
    if (every == 0) raise(PyExc_ValueError, "resample every must be greater than zero");
    return over_built_bars(make::resample(every), std::move(inner));
}

template <OperatorOf<Candle(Candle)> maker(double)>
AnySource threshold_bars(Arguments& arguments) {
    const auto threshold = arguments.take<double>();
    auto inner = arguments.take<AnySource>();
    if (!is_threshold(threshold)) {
        raise(PyExc_ValueError,
              fill("{} threshold must be finite and greater than zero", arguments.signature().function()));
    }
    return over_built_bars(maker(threshold), std::move(inner));
}

}  // namespace

Functions bar_builder_functions() {
    return {
        function<"resample", "every, inner", resample>(
            "`inner` over a coarser timeframe: one bar for every `every` incoming ones.\n\n"
            "`inner`, a candle-rooted source such as `close()` or `ema(close(), 20)`, advances\n"
            "only when a built bar is complete, so an EMA inside recurses over the coarser\n"
            "closes. On the bars in between there is no value; `latch()` holds the last:\n\n"
            "    torvex.latch(torvex.resample(4, torvex.ema(torvex.close(), 20)))\n\n"
            "It counts bars: where a day lacks some, 24 hours are no day any more. A second series, of days, is right then\n"
            "as well. Beside the last hour of each day its bar comes as `{(\"BTC\", \"1h\"): candle, (\"BTC\", \"1d\"): whole_day}`:\n\n"
            "    torvex.latch(torvex.sma(torvex.close(torvex.pick(\"BTC\", freq=\"1d\")), 20))\n\n"
            "`stable_bars()` counts the bars that `inner` waits for as incoming ones, not as built\n"
            "ones. A strategy may therefore trade by this before it is stable."),
        function<"volume_bars", "threshold, inner", threshold_bars<make::volume_bars>>(
            "`inner` over bars that close after each `threshold` units of traded volume.\n\n"
            "Otherwise the same as `resample`:\n\n"
            "    torvex.latch(torvex.volume_bars(5000.0, torvex.ema(torvex.close(), 20)))"),
        function<"dollar_bars", "threshold, inner", threshold_bars<make::dollar_bars>>(
            "`inner` over bars that close after each `threshold` of traded notional, which\n"
            "is `typical x volume`. Otherwise the same as `resample`."),
    };
}

}  // namespace torvex::python
