#include "indicators/lookback.h"

#include "candidates.h"
#include "chains.h"
#include "indicators/cumulative.h"
#include "indicators/extremes.h"

namespace torvex::bench {
namespace {

constexpr double none = std::numeric_limits<double>::quiet_NaN();
volatile std::size_t period = 20;  // volatile, so that no loop is compiled for this one period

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

const Comparisons lookbacks([] {
    compare_core("cum_sum", 2.0, CumSum{}, sum_by_hand);
    compare_core("diff(20)", 2.0, Diff(period), diff_by_hand);
    compare_core("rolling_max(20)", 0.2, RollingMax(period), rolling_max_by_hand);
    compare_core("rolling_max(1000) against rolling_max(20)", 1.6, RollingMax(1000), [](double* outputs) {
        static const Chain<double, double> short_window = over(RollingMax(20), price());
        short_window->reset();
        update_slice_flat(*short_window, std::span<const double>(prices()), outputs);
    });
});

}  // namespace
}  // namespace torvex::bench
