#include "chains.h"
#include "indicators/ema.h"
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

const Comparisons averages([] {
    compare_core("sma(20)", 2.0, Sma(period), sma_by_hand);
    compare_core("ema(20)", 2.0, Ema(period), ema_by_hand);
});

}  // namespace
}  // namespace torvex::bench
