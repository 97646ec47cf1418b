// Oscillators of any series.
#include "python/src/constructors/families.h"
#include "python/src/constructors/over_period.h"

namespace torvex::python {
namespace {

// Builds oscillators that need a series of numbers but no bars. Those with a single period come
// from the shared over_period template, to which the table passes the maker. The stochastic RSI
// has two periods, so it has a constructor of its own, which follows the same steps: take the
// arguments, check the periods, put the core over the source.
AnySource stoch_rsi(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto rsi_period = arguments.take<std::uint64_t>(), stoch_period = arguments.take<std::uint64_t>();
    // One zero among the two is enough to raise, so 14 and 0 fail before the core is made.
    check_periods({rsi_period, stoch_period});
    return over(make::stoch_rsi(rsi_period, stoch_period), std::move(source));
}

}  // namespace

Functions oscillator_functions() {
    return {
        function<"rsi", "source, period=14", over_period<make::rsi>>(
            "Relative strength index of `source` over `period` (Wilder's 14 by default), from 0\n"
            "to 100. It is 100 where no value has fallen, also in a market that stands still."),
        function<"stochastic", "source, period=14", over_period<make::stochastic>>(
            "Stochastic %K of `source` over `period` (14 by default): from 0 at the lowest of\n"
            "the last values to 1 at the highest, not to 100."),
        function<"cci", "source, period=20", over_period<make::cci>>(
            "Commodity channel index of `source` over `period` (20 by default)."),
        function<"stoch_rsi", "source, rsi_period=14, stoch_period=14", stoch_rsi>(
            "Stochastic RSI: the stochastic transform over an RSI of `source`. Sugar for\n"
            "`stochastic(rsi(source, rsi_period), stoch_period)`, from 0 to 1."),
    };
}

}  // namespace torvex::python
