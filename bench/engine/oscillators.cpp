#include "candidates.h"
#include "chains.h"
#include "indicators/aroon.h"
#include "indicators/cci.h"
#include "indicators/rsi.h"
#include "indicators/stochastic.h"

namespace torvex::bench {
namespace {

volatile std::size_t short_period = 14, long_period = 20;  // volatile, so that no loop is compiled for them

constexpr double nothing = std::numeric_limits<double>::quiet_NaN();

void rsi_by_hand(double* outputs) {
    const auto& price = prices();
    const std::size_t length = short_period;
    const double period = static_cast<double>(length);
    double gain = 0.0, loss = 0.0;
    *outputs++ = nothing;
    for (std::size_t i = 1; i < kBars; ++i) {
        const double move = price[i] - price[i - 1];
        const double up = move > 0.0 ? move : 0.0, down = move < 0.0 ? -move : 0.0;
        if (i <= length) {
            gain += up / period;
            loss += down / period;
        } else {
            gain = (gain * (period - 1.0) + up) / period;
            loss = (loss * (period - 1.0) + down) / period;
        }
        *outputs++ = i < length ? nothing : loss == 0.0 ? 100.0 : 100.0 - 100.0 / (1.0 + gain / loss);
    }
}

void stochastic_by_hand(double* outputs) {
    const std::size_t length = short_period;
    const double* const price = prices().data();
    Candidates lows{length}, highs{length};
    for (std::size_t i = 0; i < kBars; ++i) {
        const double x = price[i];
        const double low = price[lows.push(i, [&](std::size_t held) { return x <= price[held]; })];
        const double high = price[highs.push(i, [&](std::size_t held) { return x >= price[held]; })];
        const double range = high - low;
        *outputs++ = i + 1 < length ? nothing : range == 0.0 ? 0.0 : (x - low) / range;
    }
}

void cci_by_hand(double* outputs) {
    const std::size_t length = long_period;
    const double period = static_cast<double>(length);
    const double* const price = prices().data();
    double sum = 0.0;
    for (std::size_t i = 0; i < kBars; ++i) {
        sum += price[i];
        if (i >= length) sum -= price[i - length];
        if (i + 1 < length) {
            *outputs++ = nothing;
            continue;
        }
        const double mean = sum / period;
        double deviation = 0.0;
        for (std::size_t k = i + 1 - length; k <= i; ++k) deviation += std::fabs(price[k] - mean);
        deviation /= period;
        *outputs++ = deviation == 0.0 ? 0.0 : (price[i] - mean) / (0.015 * deviation);
    }
}

void aroon_by_hand(double* outputs) {
    const std::size_t length = short_period + 1;
    const double period = static_cast<double>(length - 1);
    const Candle* const bar = bars().data();
    Candidates lows{length}, highs{length};
    for (std::size_t i = 0; i < kBars; ++i) {
        const std::size_t low = lows.push(i, [&](std::size_t held) { return bar[i].low <= bar[held].low; });
        const std::size_t high = highs.push(i, [&](std::size_t held) { return bar[i].high >= bar[held].high; });
        const double up = (period - static_cast<double>(i - high)) * 100.0 / period;
        const double down = (period - static_cast<double>(i - low)) * 100.0 / period;
        const bool is_full = i + 1 >= length;
        *outputs++ = is_full ? up : 0.0;
        *outputs++ = is_full ? down : 0.0;
        *outputs++ = is_full ? up - down : 0.0;
    }
}

const Comparisons oscillators([] {
    compare_core("rsi(14)", 2.0, Rsi(short_period), rsi_by_hand);
    compare_core("stochastic(14)", 0.4, Stochastic(short_period), stochastic_by_hand);
    compare_core("cci(20)", 1.5, Cci(long_period), cci_by_hand);
    compare_bars("aroon(14)", 1.1, over(Aroon(short_period), each_bar()), aroon_by_hand);
});

}  // namespace
}  // namespace torvex::bench
