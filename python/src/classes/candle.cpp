#include "python/src/classes/market.h"

namespace torvex::python {
namespace {

Candle make(Arguments& arguments) {
    return {arguments.take<double>(), arguments.take<double>(), arguments.take<double>(),
            arguments.take<double>(), arguments.take<double>()};
}

std::string write(const Candle& candle) {
    return fill("Candle(open={}, high={}, low={}, close={}, volume={})", candle.open, candle.high, candle.low,
                candle.close, candle.volume);
}
Ref reduce(const Candle& candle) {
    return rebuilt_by_class<Candle>(candle.open, candle.high, candle.low, candle.close, candle.volume);
}

}  // namespace

std::string debug(const Candle& candle) {
    return fill("Candle { open: {}, high: {}, low: {}, close: {}, volume: {} }", torvex::debug(candle.open),
                torvex::debug(candle.high), torvex::debug(candle.low), torvex::debug(candle.close),
                torvex::debug(candle.volume));
}

template <>
const ClassRow& class_row<Candle>() {
    static const ClassRow row = {
        .name = "Candle",
        .doc = "A single OHLCV bar.",
        .constructor = constructor<"open, high, low, close, volume", make>(),
        .methods = {method<"typical", "", &Candle::typical>("(high + low + close) / 3."),
                    method<"median", "", &Candle::median>("(high + low) / 2."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the bar.")},
        .properties = {property<&Candle::open>("open", "Price at the bar's open."),
                       property<&Candle::high>("high", "Highest price of the bar."),
                       property<&Candle::low>("low", "Lowest price of the bar."),
                       property<&Candle::close>("close", "Price at the bar's close."),
                       property<&Candle::volume>("volume", "Traded volume of the bar.")},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
