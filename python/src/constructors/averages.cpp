// Moving averages, MACD, logarithms and powers.
#include "python/src/constructors/families.h"
#include "python/src/constructors/over_period.h"
#include "python/src/handles/indicator_operators.h"

namespace torvex::python {
namespace {

AnyMulti macd(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto fast = arguments.take<std::uint64_t>(), slow = arguments.take<std::uint64_t>(),
               signal = arguments.take<std::uint64_t>();
    check_periods({fast, slow, signal});
    return multi(make::macd(fast, slow, signal), lifted(std::move(source)));
}

AnySource log(Arguments& arguments) { return log_of(arguments.take<AnySource>(), arguments); }
AnySource exp(Arguments& arguments) { return exp_of(arguments.take<AnySource>(), arguments); }

}  // namespace

Functions average_functions() {
    return {
        function<"sma", "source, period", over_period<make::sma>>(
            "Simple moving average of `source` over `period`: none until there are so many values.\n\n"
            "    sma(close(), 20)"),
        function<"ema", "source, period", over_period<make::ema>>(
            "Exponential moving average of `source` over `period`."),
        function<"rma", "source, period", over_period<make::rma>>(
            "Wilder (running) moving average of `source` over `period`."),
        function<"wma", "source, period", over_period<make::wma>>(
            "Weighted moving average of `source` over `period`."),
        function<"hma", "source, period", over_period<make::hma>>(
            "Hull moving average of `source` over `period`. The root of `period`, over which it smooths, is rounded."),
        function<"macd", "source, fast_period=12, slow_period=26, signal_period=9", macd>(
            "MACD of `source`: {macd, signal, histogram}." + leads_to_lines),
        function<"log", "source, base=...", log>(
            "Logarithm of `source` in `base` (defaults to natural log, `e`). Emits\n"
            "`None` on samples where the source's output is non-positive. Raises\n"
            "`ValueError` if `base` is not a finite positive number distinct from `1.0`."),
        function<"exp", "source, base=...", exp>(
            "Exponential of `source` in `base` — `base^x`, the inverse of `log`\n"
            "(defaults to the natural exponential, `e`). Emits `None` on samples whose\n"
            "result overflows the finite range. Raises `ValueError` if `base` is not a\n"
            "finite positive number distinct from `1.0`."),
    };
}

}  // namespace torvex::python
