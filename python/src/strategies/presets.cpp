// Ready-made strategies of one symbol.
#include "strategies/presets.h"

#include "python/src/strategies/builders.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

// The symbol, followed by the numbers that the engine's function takes.
template <auto preset>
struct Preset;
template <class Made, class... Numbers, Made (*preset)(const TradedSeries&, Numbers...)>
struct Preset<preset> {
    static SingleAssetBuilder of(Arguments& arguments) {
        const auto symbol = arguments.take<Symbol>();
        const std::tuple numbers{arguments.take<Numbers>()...};  // in braces, so from left to right
        const auto make = [&](auto... number) { return Result<SingleAsset>(preset(symbol, number...)); };
        SingleAsset made = value_or_raise(std::apply(make, numbers));
        return {symbol, std::move(static_cast<SingleAssetRules&>(made)), true};
    }
};

}  // namespace

Functions preset_functions() {
    return {
        function<"buy_and_hold", "symbol", Preset<buy_and_hold>::of>(
            "A `Strategy` that buys the symbol on the first bar and keeps it."),
        function<"ma_crossover", "symbol, fast, slow", Preset<ma_crossover>::of>(
            "A `Strategy` that is long from where the average of the last `fast` closes rises above that of the last\n"
            "`slow`, and short from where it falls below. With the two changed round it is the opposite rule."),
        function<"rsi_reversal", "symbol, period, oversold=30.0, exit_level=50.0", Preset<rsi_reversal>::of>(
            "A `Strategy` that buys where the RSI falls below `oversold`, and sells where it rises above `exit_level`."),
        function<"donchian_breakout", "symbol, period", Preset<donchian_breakout>::of>(
            "A `Strategy` that is long from a close above the highs of the last `period` bars, and short from one below\n"
            "their lows."),
        function<"keltner_breakout", "symbol, ema_period, atr_period, multiplier=2.0",
                 Preset<keltner_breakout>::of>(
            "A `Strategy` that is long from a close above the upper band of a Keltner channel, and short from one below\n"
            "the lower band."),
    };
}

}  // namespace torvex::python
