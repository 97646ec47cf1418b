#include "chains.h"
#include "indicators/moments.h"
#include "indicators/pairwise.h"
#include "indicators/percentile.h"

namespace torvex::bench {
namespace {

volatile std::size_t period = 20;  // volatile, so that no loop is compiled for this one period

// The two passes that anyone would write first: the mean of each window, and then what spreads about it.
void two_passes(double* outputs, auto read) {
    const std::size_t length = period;
    const double count = static_cast<double>(length);
    const double* const price = prices().data();
    std::fill_n(outputs, length - 1, std::numeric_limits<double>::quiet_NaN());
    double sum = 0.0;
    for (std::size_t i = 0; i < kBars; ++i) {
        sum += price[i];
        if (i >= length) sum -= price[i - length];
        if (i + 1 >= length) outputs[i] = read(price + i + 1 - length, length, sum / count);
    }
}

double variance(const double* window, std::size_t length, double mean) {
    double sum = 0.0;
    for (std::size_t i = 0; i < length; ++i) sum += (window[i] - mean) * (window[i] - mean);
    return sum / static_cast<double>(length);
}

void stddev_by_hand(double* outputs) {
    two_passes(outputs, [](const double* window, std::size_t length, double mean) {
        return std::sqrt(variance(window, length, mean));
    });
}

void z_score_by_hand(double* outputs) {
    two_passes(outputs, [](const double* window, std::size_t length, double mean) {
        return (window[length - 1] - mean) / std::sqrt(variance(window, length, mean));
    });
}

void kurtosis_by_hand(double* outputs) {
    two_passes(outputs, [](const double* window, std::size_t length, double mean) {
        double m2 = 0.0, m4 = 0.0;
        for (std::size_t i = 0; i < length; ++i) {
            const double d = window[i] - mean, square = d * d;
            m2 += square;
            m4 += square * square;
        }
        return m4 * static_cast<double>(length) / (m2 * m2);
    });
}

void correlation_by_hand(double* outputs) {
    static const std::vector<double> others = prices();  // equal, but the compiler cannot know
    const std::size_t length = period;
    const double count = static_cast<double>(length);
    const double *x = prices().data(), *y = others.data();
    std::fill_n(outputs, length - 1, std::numeric_limits<double>::quiet_NaN());
    double sum_x = 0.0, sum_y = 0.0;
    for (std::size_t i = 0; i < kBars; ++i) {
        sum_x += x[i];
        sum_y += y[i];
        if (i + 1 < length) continue;
        const std::size_t oldest = i + 1 - length;
        const double mean_x = sum_x / count, mean_y = sum_y / count;
        double var_x = 0.0, var_y = 0.0, cov = 0.0;
        for (std::size_t k = oldest; k <= i; ++k) {
            const double dx = x[k] - mean_x, dy = y[k] - mean_y;
            var_x += dx * dx;
            var_y += dy * dy;
            cov += dx * dy;
        }
        outputs[i] = cov / std::sqrt(var_x * var_y);
        sum_x -= x[oldest];
        sum_y -= y[oldest];
    }
}

// The peer of a long window is a short one.
void percentile_of_20(double* outputs) {
    static const Chain<double, double> chain = over(Percentile(20, 0.8), price());
    update_slice_flat(*chain, std::span<const double>(prices()), outputs);
}

const Comparisons statistics([] {
    compare_core("stddev(20)", 1.5, StdDev(period), stddev_by_hand);
    compare_core("zscore(20)", 1.5, ZScore(period), z_score_by_hand);
    compare_core("kurtosis(20)", 1.5, Kurtosis(period), kurtosis_by_hand);
    compare_chain("correlation(20)", 1.7, over(Correlation(period), price(), price()), correlation_by_hand);
    compare_core("percentile(1000), against (20)", 5.0, Percentile(1000, 0.8), percentile_of_20);
});

}  // namespace
}  // namespace torvex::bench
