#include "classes/market.h"

namespace torvex::python {
namespace {

Candle make(Arguments& arguments) {
    return {arguments.take<double>(), arguments.take<double>(), arguments.take<double>(),
            arguments.take<double>(), arguments.take<double>()};
}

template <double Candle::*field>
double read(const Candle& candle) {
    return candle.*field;
}
double typical(const Candle& candle) { return candle.typical(); }
double median(const Candle& candle) { return candle.median(); }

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
        .methods = {method<"typical", "", typical>("(high + low + close) / 3."),
                    method<"median", "", median>("(high + low) / 2."),
                    method<"__reduce__", "", reduce>("How pickle rebuilds the bar.")},
        .properties = {property<read<&Candle::open>>("open", "Price at the bar's open."),
                       property<read<&Candle::high>>("high", "Highest price of the bar."),
                       property<read<&Candle::low>>("low", "Lowest price of the bar."),
                       property<read<&Candle::close>>("close", "Price at the bar's close."),
                       property<read<&Candle::volume>>("volume", "Traded volume of the bar.")},
        .slots = {repr<write>()},
    };
    return row;
}

}  // namespace torvex::python
