#include <numeric>

#include "chains.h"
#include "indicators/linreg.h"
#include "indicators/moments.h"
#include "indicators/pairwise.h"
#include "indicators/percentile.h"
#include "runtime/component.h"

namespace torvex::bench {
namespace {

volatile std::size_t period = 20;  // volatile, so that no loop is compiled for this one period

// Running sums of the values and of their squares: quick, and exact only where values lie near 0.
void running_sums(double* outputs, auto read) {
    const std::size_t length = period;
    const double count = static_cast<double>(length);
    const double* const price = prices().data();
    std::fill_n(outputs, length - 1, std::numeric_limits<double>::quiet_NaN());
    double sum = 0.0, squares = 0.0;
    for (std::size_t i = 0; i < kBars; ++i) {
        sum += price[i];
        squares += price[i] * price[i];
        if (i + 1 < length) continue;
        const double mean = sum / count, oldest = price[i + 1 - length];
        outputs[i] = read(price[i], mean, squares / count - mean * mean);
        sum -= oldest;
        squares -= oldest * oldest;
    }
}

void stddev_by_hand(double* outputs) {
    running_sums(outputs, [](double, double, double variance) { return std::sqrt(variance); });
}

void z_score_by_hand(double* outputs) {
    running_sums(outputs,
                 [](double x, double mean, double variance) { return (x - mean) / std::sqrt(variance); });
}

void kurtosis_by_hand(double* outputs) {
    const std::size_t length = period;
    const double* const price = prices().data();
    std::fill_n(outputs, length - 1, std::numeric_limits<double>::quiet_NaN());
    double sum = 0.0;
    for (std::size_t i = 0; i < kBars; ++i) {
        sum += price[i];
        if (i + 1 < length) continue;
        const std::size_t oldest = i + 1 - length;
        const double mean = sum / static_cast<double>(length);
        double m2 = 0.0, m4 = 0.0;
        for (std::size_t k = oldest; k <= i; ++k) {
            const double d = price[k] - mean, square = d * d;
            m2 += square;
            m4 += square * square;
        }
        outputs[i] = m4 * static_cast<double>(length) / (m2 * m2);
        sum -= price[oldest];
    }
}

// The moments of two series in running sums.
void pairs_by_hand(const double* x, const double* y, double* outputs, auto read) {
    const std::size_t length = period;
    const double count = static_cast<double>(length);
    std::fill_n(outputs, length - 1, std::numeric_limits<double>::quiet_NaN());
    double sum_x = 0.0, sum_y = 0.0, xx = 0.0, yy = 0.0, xy = 0.0;
    const auto add = [&](std::size_t i, double sign) {
        sum_x += sign * x[i];
        sum_y += sign * y[i];
        xx += sign * x[i] * x[i];
        yy += sign * y[i] * y[i];
        xy += sign * x[i] * y[i];
    };
    for (std::size_t i = 0; i < kBars; ++i) {
        add(i, 1.0);
        if (i + 1 < length) continue;
        outputs[i] = read(xx - sum_x * sum_x / count, yy - sum_y * sum_y / count, xy - sum_x * sum_y / count);
        add(i + 1 - length, -1.0);
    }
}

void correlation_by_hand(double* outputs) {
    static const std::vector<double> others = prices();  // equal, but the compiler cannot know
    pairs_by_hand(prices().data(), others.data(), outputs,
                  [](double xx, double yy, double xy) { return xy / std::sqrt(xx * yy); });
}

void slope_by_hand(double* outputs) {
    static const std::vector<double> bars = [] {
        std::vector<double> bars(kBars);
        std::iota(bars.begin(), bars.end(), 0.0);
        return bars;
    }();
    pairs_by_hand(bars.data(), prices().data(), outputs, [](double xx, double, double xy) { return xy / xx; });
}

// The peer of a long window is a short one.
void stddev_of_20(double* outputs) {
    static const Chain<double, double> chain = over(StdDev(20), price());
    update_slice_flat(*chain, std::span<const double>(prices()), outputs);
}
void percentile_of_20(double* outputs) {
    static const Chain<double, double> chain = over(Percentile(20, 0.8), price());
    update_slice_flat(*chain, std::span<const double>(prices()), outputs);
}

const Comparisons statistics([] {
    compare_core("stddev(20)", 1.2, StdDev(period), stddev_by_hand);
    compare_core("stddev(1000), against (20)", 1.6, StdDev(1000), stddev_of_20);
    compare_core("zscore(20)", 1.3, ZScore(period), z_score_by_hand);
    compare_core("kurtosis(20)", 1.5, Kurtosis(period), kurtosis_by_hand);
    compare_chain("correlation(20)", 1.6, over(Correlation(period), price(), price()), correlation_by_hand);
    compare_chain("linreg(20)", 3.2, over(Component{0}, over(LinReg(period), price())), slope_by_hand);
    compare_core("percentile(1000), against (20)", 5.0, Percentile(1000, 0.8), percentile_of_20);
});

}  // namespace
}  // namespace torvex::bench
