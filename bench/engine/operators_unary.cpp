#include <cmath>

#include "candidates.h"
#include "chains.h"
#include "indicators/crossing.h"
#include "indicators/cumulative.h"
#include "indicators/ema.h"
#include "indicators/extremes.h"
#include "indicators/lookback.h"
#include "indicators/ops/functions.h"

namespace torvex::bench {
namespace {

constexpr double none = std::numeric_limits<double>::quiet_NaN();
volatile std::size_t period = 20;  // volatile, so that no loop is compiled for this one period

void abs_by_hand(double* outputs) {
    for (const double price : prices()) *outputs++ = std::fabs(price);
}

void sqrt_by_hand(double* outputs) {
    for (const double price : prices()) *outputs++ = std::sqrt(price);
}

void sum_by_hand(double* outputs) {
    double sum = 0.0;
    for (const double price : prices()) *outputs++ = sum += price;
}

void diff_by_hand(double* outputs) {
    const std::size_t distance = period;
    std::vector<double> earlier(distance, none);
    std::size_t head = 0;
    for (const double price : prices()) {
        *outputs++ = price - earlier[head];
        earlier[head] = price;
        if (++head == distance) head = 0;
    }
}

void rolling_max_by_hand(double* outputs) {
    const std::size_t length = period;
    const double* const price = prices().data();
    Candidates highs{length};
    for (std::size_t i = 0; i < kBars; ++i) {
        const double high = price[highs.push(i, [&](std::size_t held) { return price[i] >= price[held]; })];
        *outputs++ = i + 1 < length ? none : high;
    }
}

void crossing_by_hand(double* outputs) {
    bool was_above = true;
    double average = prices()[0];
    for (const double price : prices()) {
        average = price * 0.1 + 0.9 * average;
        const double tolerance = std::max(1e-12, 1e-9 * std::max(std::fabs(price), std::fabs(average)));
        const bool is_above = price - average > tolerance;
        *outputs++ = is_above && !was_above;
        was_above = is_above;
    }
}

const Comparisons operators([] {
    // The plain loop does next to nothing here: this is what it costs to hand values from node to node.
    compare_core("abs", 2.0, Abs{}, abs_by_hand);
    compare_core("sqrt", 2.0, Sqrt{}, sqrt_by_hand);
    compare_core("cum_sum", 2.0, CumSum{}, sum_by_hand);
    compare_core("diff(20)", 2.0, Diff(period), diff_by_hand);
    compare_core("rolling_max(20)", 2.0, RollingMax(period), rolling_max_by_hand);
    compare_chain("crosses_above ema(19)", 2.0, over(CrossesAbove{}, price(), over(Ema(19), price())),
                  crossing_by_hand);
    compare_core("rolling_max(1000) against rolling_max(20)", 2.0, RollingMax(1000), [](double* outputs) {
        static const Chain<double, double> short_window = over(RollingMax(20), price());
        short_window->reset();
        update_slice_flat(*short_window, std::span<const double>(prices()), outputs);
    });
});

}  // namespace
}  // namespace torvex::bench
