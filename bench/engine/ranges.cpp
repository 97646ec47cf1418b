#include "candidates.h"
#include "chains.h"
#include "indicators/adx.h"
#include "indicators/makers.h"
#include "indicators/mfi.h"
#include "indicators/recipes.h"
#include "indicators/sar.h"
#include "indicators/volume_lines.h"
#include "indicators/vwap.h"
#include "runtime/leaves/bar_field.h"

namespace torvex::bench {
namespace {

volatile std::size_t period = 20;  // volatile, so that no loop is compiled for this one period

double true_range_by_hand(const Candle& bar, double before) {
    return std::max({bar.high - bar.low, std::fabs(bar.high - before), std::fabs(bar.low - before)});
}

void true_ranges_by_hand(double* outputs) {
    double before = bars()[0].close;
    for (const Candle& bar : bars()) *outputs++ = true_range_by_hand(bar, std::exchange(before, bar.close));
}

// Wilder's smoothing in a plain loop; 0 until it is seeded.
struct Smoothed {
    double length, sum = 0.0, average = 0.0;
    std::size_t seen = 0;

    double operator()(double x) {
        if (static_cast<double>(seen) == length) return average = ((length - 1.0) * average + x) / length;
        sum += x;
        return average = static_cast<double>(++seen) == length ? sum / length : 0.0;
    }
};

void atr_by_hand(double* outputs) {
    Smoothed average{static_cast<double>(period)};
    double before = bars()[0].close;
    for (const Candle& bar : bars()) {
        *outputs++ = average(true_range_by_hand(bar, before));
        before = bar.close;
    }
}

void adx_by_hand(double* outputs) {
    const double length = static_cast<double>(period);
    Smoothed plus{length}, minus{length}, range{length}, dx{length};
    Candle before = bars()[0];
    for (const Candle& bar : std::span(bars()).subspan(1)) {
        const double up = bar.high - before.high, down = before.low - bar.low;
        const double up_average = plus(up > down && up > 0.0 ? up : 0.0);
        const double down_average = minus(down > up && down > 0.0 ? down : 0.0);
        const double range_average = range(true_range_by_hand(bar, before.close));
        before = bar;
        const double up_share = range_average == 0.0 ? 0.0 : up_average * 100.0 / range_average;
        const double down_share = range_average == 0.0 ? 0.0 : down_average * 100.0 / range_average;
        const double both = up_share + down_share;
        *outputs++ = up_share;
        *outputs++ = down_share;
        *outputs++ = both == 0.0 ? 0.0 : dx(std::fabs(up_share - down_share) * 100.0 / both);
    }
}

void sar_by_hand(double* outputs) {
    const double step = 0.02, max = 0.2;
    bool is_long = true;
    double factor = step, extreme = bars()[0].high, level = bars()[0].low;
    Candle before = bars()[0];
    for (const Candle& bar : bars()) {
        if (is_long ? bar.low <= level : bar.high >= level) {
            level =
                is_long ? std::max({extreme, before.high, bar.high}) : std::min({extreme, before.low, bar.low});
            is_long = !is_long;
            factor = step;
            extreme = is_long ? bar.high : bar.low;
        } else if (is_long ? bar.high > extreme : bar.low < extreme) {
            extreme = is_long ? bar.high : bar.low;
            factor = std::min(factor + step, max);
        }
        *outputs++ = level;
        level += factor * (extreme - level);
        level = is_long ? std::min({level, before.low, bar.low}) : std::max({level, before.high, bar.high});
        before = bar;
    }
}

void vwap_by_hand(double* outputs) {
    const std::size_t length = period;
    std::vector<std::array<double, 2>> window(length);
    double money = 0.0, volume = 0.0;
    std::size_t head = 0;
    for (const Candle& bar : bars()) {
        const double traded = (bar.high + bar.low + bar.close) / 3.0 * bar.volume;
        money = money + traded - window[head][0];
        volume = volume + bar.volume - window[head][1];
        window[head] = {traded, bar.volume};
        if (++head == length) head = 0;
        *outputs++ = volume == 0.0 ? 0.0 : money / volume;
    }
}

void bollinger_by_hand(double* outputs) {
    const std::size_t length = period;
    const double count = static_cast<double>(length);
    std::vector<double> window(length);
    double sum = 0.0, squares = 0.0;
    std::size_t head = 0;
    for (const Candle& bar : bars()) {
        const double oldest = window[head];
        sum = sum - oldest + bar.close;
        squares = squares - oldest * oldest + bar.close * bar.close;
        window[head] = bar.close;
        if (++head == length) head = 0;
        const double mean = sum / count, width = std::sqrt(squares / count - mean * mean) * 2.0;
        *outputs++ = mean + width;
        *outputs++ = mean;
        *outputs++ = mean - width;
    }
}

void donchian_by_hand(double* outputs) {
    const Candle* const bar = bars().data();
    Candidates highs{period}, lows{period};
    for (std::size_t i = 0; i < kBars; ++i) {
        const double high =
            bar[highs.push(i, [&](std::size_t held) { return bar[i].high >= bar[held].high; })].high;
        const double low = bar[lows.push(i, [&](std::size_t held) { return bar[i].low <= bar[held].low; })].low;
        *outputs++ = high;
        *outputs++ = (high + low) * 0.5;
        *outputs++ = low;
    }
}

void obv_by_hand(double* outputs) {
    double total = 0.0, before = bars()[0].close;
    for (const Candle& bar : bars()) {
        total = bar.close > before ? total + bar.volume : bar.close < before ? total - bar.volume : total;
        before = bar.close;
        *outputs++ = total;
    }
}

void mfi_by_hand(double* outputs) {
    const std::size_t length = period;
    const double count = static_cast<double>(length);
    std::vector<std::array<double, 2>> window(length);
    double rising = 0.0, falling = 0.0, before = 0.0;
    std::size_t head = 0;
    for (const Candle& bar : bars()) {
        const double typical = (bar.high + bar.low + bar.close) / 3.0, flow = typical * bar.volume;
        const double up = typical > before ? flow : 0.0, down = typical < before ? flow : 0.0;
        rising = rising - window[head][0] + up;
        falling = falling - window[head][1] + down;
        window[head] = {up, down};
        if (++head == length) head = 0;
        before = typical;
        *outputs++ = falling == 0.0 ? 100.0 : 100.0 - 100.0 / (rising / count / (falling / count) + 1.0);
    }
}

Chain<Candle, Lines> donchian_of(std::size_t period) {
    return donchian(Chain<Candle, double>(CandleField(BarField::high)),
                    Chain<Candle, double>(CandleField(BarField::low)), period);
}

void short_donchian(double* outputs) {
    static Chain<Candle, Lines> chain = donchian_of(20);
    chain->reset();
    run(chain, outputs);
}

// Bar by bar, as a run steps it, against the same chain in slices.
void compare_steps(std::string_view name, double limit, Chain<Candle, Lines> stepped) {
    Chain<Candle, Lines> sliced = stepped;
    std::vector<double> outputs(kBars * kLines);
    compare(
        name, limit, kBars,
        [&] {
            for (const Candle& bar : bars()) keep(stepped->update(bar));
        },
        [&] {
            run(sliced, outputs.data());
            keep(outputs);
        });
}

const Comparisons ranges([] {
    compare_bars("true_range", 2.0, over(make::true_range(), each_bar()), true_ranges_by_hand);
    compare_bars("atr(20)", 2.0, over(make::atr(period), each_bar()), atr_by_hand);
    compare_bars("adx(20)", 2.0, over(make::adx(period), each_bar()), adx_by_hand);
    compare_steps("adx(20) bar by bar against slices", 4.0, over(make::adx(period), each_bar()));
    compare_bars("sar(0.02, 0.2)", 2.0, over(*Sar::with(0.02, 0.2), each_bar()), sar_by_hand);
    compare_bars("vwap(20)", 2.5, over(Vwap(period), each_bar()), vwap_by_hand);
    compare_bars("obv", 1.2, over(Obv{}, each_bar()), obv_by_hand);
    compare_bars("mfi(20)", 2.0, over(Mfi(period), each_bar()), mfi_by_hand);
    compare_bars("bollinger(20)", 2.4,
                 over(Bollinger(period, 2.0), Chain<Candle, double>(CandleField(BarField::close))),
                 bollinger_by_hand);
    compare_bars("donchian(20)", 0.6, donchian_of(period), donchian_by_hand);
    compare_bars("donchian(1000) against donchian(20)", 1.7, donchian_of(1000), short_donchian);
});

}  // namespace
}  // namespace torvex::bench
