// The candle that a bar builder is putting together from finer ones.
#pragma once

#include "base/fields.h"
#include "market/candle.h"

namespace torvex {

struct BarInProgress {
    std::uint64_t count = 0;  // the candles taken; the first of them opens the bar
    std::optional<double> open{};
    double high = 0.0, low = 0.0, close = 0.0, volume = 0.0;

    void take(const Candle& bar) {
        if (count++ == 0) {
            open = bar.open;
            high = bar.high;
            low = bar.low;
            volume = 0.0;
        } else {
            if (bar.high > high) high = bar.high;
            if (bar.low < low) low = bar.low;
        }
        close = bar.close;
        volume = volume + bar.volume;
    }

    // The finished bar; the next candle opens another.
    Candle finish() {
        // An open that was not finite has been saved as null.
        const Candle bar{open.value_or(std::numeric_limits<double>::quiet_NaN()), high, low, close, volume};
        open.reset();
        count = 0;
        return bar;
    }

    static constexpr auto fields() {
        return std::tuple{
            state("count", &BarInProgress::count),       state("open", &BarInProgress::open),
            gappy_state("high", &BarInProgress::high),   gappy_state("low", &BarInProgress::low),
            gappy_state("close", &BarInProgress::close), gappy_state("volume", &BarInProgress::volume)};
    }
};

}  // namespace torvex
