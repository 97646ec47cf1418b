// Ready-made strategies of one symbol.
#include "strategies/presets.h"

#include "python/src/strategies/builders.h"
#include "python/src/strategies/families.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

SingleAssetBuilder preset(const Symbol& symbol, SingleAsset built) {
    return {symbol, std::move(static_cast<SingleAssetRules&>(built)), true};
}
SingleAssetBuilder preset(const Symbol& symbol, Result<SingleAsset> built) {
    return preset(symbol, value_or_raise(std::move(built)));
}

SingleAssetBuilder buy_and_hold(Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    return preset(symbol, torvex::buy_and_hold(symbol));
}
SingleAssetBuilder ma_crossover(Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto fast = arguments.take<std::uint64_t>(), slow = arguments.take<std::uint64_t>();
    return preset(symbol, torvex::ma_crossover(symbol, fast, slow));
}
SingleAssetBuilder rsi_reversal(Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto period = arguments.take<std::uint64_t>();
    const auto oversold = arguments.take<double>(), exit_level = arguments.take<double>();
    return preset(symbol, torvex::rsi_reversal(symbol, period, oversold, exit_level));
}
SingleAssetBuilder donchian_breakout(Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    return preset(symbol, torvex::donchian_breakout(symbol, arguments.take<std::uint64_t>()));
}
SingleAssetBuilder keltner_breakout(Arguments& arguments) {
    const auto symbol = arguments.take<Symbol>();
    const auto ema_period = arguments.take<std::uint64_t>(), atr_period = arguments.take<std::uint64_t>();
    return preset(symbol, torvex::keltner_breakout(symbol, ema_period, atr_period, arguments.take<double>()));
}

}  // namespace

Functions preset_functions() {
    return {
        function<"buy_and_hold", "symbol", buy_and_hold>(
            "A `Strategy` that buys the symbol on the first bar and keeps it."),
        function<"ma_crossover", "symbol, fast, slow", ma_crossover>(
            "A `Strategy` that is long from where the average of the last `fast` closes rises above that of the last\n"
            "`slow`, and short from where it falls below."),
        function<"rsi_reversal", "symbol, period, oversold=30.0, exit_level=50.0", rsi_reversal>(
            "A `Strategy` that buys where the RSI falls below `oversold`, and sells where it rises above `exit_level`."),
        function<"donchian_breakout", "symbol, period", donchian_breakout>(
            "A `Strategy` that is long from a close above the highs of the last `period` bars, and short from one below\n"
            "their lows."),
        function<"keltner_breakout", "symbol, ema_period, atr_period, multiplier=2.0", keltner_breakout>(
            "A `Strategy` that is long from a close above the upper band of a Keltner channel, and short from one below\n"
            "the lower band."),
    };
}

}  // namespace torvex::python
