// One bar of prices and volume. Nothing is checked: high may lie below low, and NaN is kept as it is.
#pragma once

#include "base/records.h"

namespace torvex {

struct Candle {
    double open, high, low, close, volume;

    double typical() const { return (high + low + close) / 3.0; }
    double median() const { return (high + low) * 0.5; }

    bool has_price() const {
        return !(std::isnan(close) && std::isnan(open) && std::isnan(high) && std::isnan(low));
    }

    static constexpr const char* name = "struct Candle";
    static constexpr auto fields() {
        return std::tuple{gappy_state("open", &Candle::open), gappy_state("high", &Candle::high),
                          gappy_state("low", &Candle::low), gappy_state("close", &Candle::close),
                          gappy_state("volume", &Candle::volume)};
    }
};

}  // namespace torvex
