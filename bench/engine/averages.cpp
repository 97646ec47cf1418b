#include "chains.h"
#include "indicators/ema.h"
#include "indicators/hma.h"
#include "indicators/log_exp.h"
#include "indicators/macd.h"
#include "indicators/rma.h"
#include "indicators/sma.h"

namespace torvex::bench {
namespace {

volatile std::size_t period = 20;  // volatile, so that no loop is compiled for this one period

void sma_by_hand(double* outputs) {
    const std::size_t length = period;
    std::vector<double> window(length);
    double sum = 0.0;
    std::size_t held = 0, head = 0;
    for (const double price : prices()) {
        if (held == length) {
            sum -= window[head];
        } else {
            ++held;
        }
        sum += price;
        window[head] = price;
        if (++head == length) head = 0;
        *outputs++ =
            held == length ? sum / static_cast<double>(length) : std::numeric_limits<double>::quiet_NaN();
    }
}

void ema_by_hand(double* outputs) {
    const double alpha = 2.0 / (static_cast<double>(period) + 1.0);
    double average = prices()[0];
    for (const double price : prices()) *outputs++ = average = price * alpha + (1.0 - alpha) * average;
}

// The weighted average of a window, sample by sample.
struct WeightedByHand {
    std::vector<double> window;
    double divisor, sum = 0.0, weighted = 0.0;
    std::size_t held = 0, head = 0;

    explicit WeightedByHand(std::size_t length)
        : window(length), divisor(static_cast<double>(length * (length + 1) / 2)) {}

    double push(double x) {
        if (held == window.size()) {
            weighted -= sum;
            sum -= window[head];
        } else {
            ++held;
        }
        sum += x;
        weighted += static_cast<double>(held) * x;
        window[head] = x;
        if (++head == window.size()) head = 0;
        return held == window.size() ? weighted / divisor : std::numeric_limits<double>::quiet_NaN();
    }
};

void wma_by_hand(double* outputs) {
    WeightedByHand average(period);
    for (const double price : prices()) *outputs++ = average.push(price);
}

void hma_by_hand(double* outputs) {
    const std::size_t length = period;
    WeightedByHand half(length / 2), full(length), smooth(std::lround(std::sqrt(length)));
    for (const double price : prices()) {
        const double near = half.push(price), ahead = 2.0 * near - full.push(price);
        *outputs++ = std::isnan(ahead) ? ahead : smooth.push(ahead);
    }
}

void rma_by_hand(double* outputs) {
    const double length = static_cast<double>(period);
    double average = 0.0;
    std::size_t seen = 0;
    for (const double price : prices()) {
        if (seen < period) {
            average += price / length;
            *outputs++ = ++seen == period ? average : std::numeric_limits<double>::quiet_NaN();
        } else {
            *outputs++ = average = ((length - 1.0) * average + price) / length;
        }
    }
}

void macd_in_slices() {
    auto chain = over(Macd(12, 26, 9), price());
    SliceRoom<Lines> lines;
    for (std::size_t at = 0; at < kBars; at += kSlice) {
        chain->update_slice(std::span(prices()).subspan(at, std::min(kSlice, kBars - at)), lines);
        keep(lines);
    }
}

void macd_by_hand() {
    const double fast = 2.0 / 13.0, slow = 2.0 / 27.0, smoothing = 2.0 / 10.0;
    double near = prices()[0], far = near, signal = 0.0;
    std::array<double, 3> lines[kSlice];
    std::size_t row = 0;
    for (const double price : prices()) {
        near = price * fast + (1.0 - fast) * near;
        far = price * slow + (1.0 - slow) * far;
        const double macd = near - far;
        signal = macd * smoothing + (1.0 - smoothing) * signal;
        lines[row] = {macd, signal, macd - signal};
        if (++row == kSlice) keep(lines), row = 0;
    }
}

void log_by_hand(double* outputs) {
    for (const double price : prices()) *outputs++ = std::log(price);
}

const Comparisons averages([] {
    compare_core("sma(20)", 2.0, Sma(period), sma_by_hand);
    compare_core("wma(20)", 2.0, Wma(period), wma_by_hand);
    compare_core("ema(20)", 2.0, Ema(period), ema_by_hand);
    compare_core("rma(20)", 2.0, Rma(period), rma_by_hand);
    compare_core("hma(20)", 2.0, Hma(period), hma_by_hand);
    compare("macd(12, 26, 9)", 1.7, kBars, macd_in_slices, macd_by_hand);
    compare_core("log", 2.0, Log(), log_by_hand);
});

}  // namespace
}  // namespace torvex::bench
