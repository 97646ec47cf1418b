// The last `period` reals with their running sum, and the spreads that take a second pass over them.
#pragma once

#include "indicators/windows/largest_sum.h"
#include "indicators/windows/ring.h"

namespace torvex {

// A sample that is not finite makes the mean and the spreads not finite while it is held, and no longer. Nor does any other
// leave a trace: the sum of zeros is exactly 0.
// The spreads are for a full window, and exactly 0 when all its values are equal.
class WindowStats {
public:
    explicit WindowStats(std::size_t period) : window_(period) {}

    // Whether the window is full now.
    bool update(double x) {
        if (!window_.is_full()) {
            sum_ = sum_ + x;
            largest_.follow(sum_);
            window_.push(x);
            return window_.is_full();
        }
        const double oldest = window_.replace_oldest(x);
        sum_ = (sum_ - oldest) + x;
        if (largest_.dwarfs(sum_)) [[unlikely]] {
            if (helps_to_add_up(oldest, sum_)) largest_.restart(sum_ = sum_of(window_.runs()));
        }
        return true;
    }

    std::size_t period() const { return window_.capacity(); }
    const Ring<double>& window() const { return window_; }
    double mean() const { return sum_ / static_cast<double>(period()); }

    // The squares are added up in four interleaved parts, two to a register.
    double variance() const {
        if (is_flat()) return 0.0;
        const double mean = this->mean();
        // Volatile, so that values are loaded one by one: a load of two would wait for the store of the newest.
        const volatile double* const values = window_.slots().data();
        const std::size_t size = window_.size();
        using Pair [[gnu::vector_size(16)]] = double;
        const Pair means{mean, mean};
        Pair ab{}, cd{};
        std::size_t i = 0;
        for (; i + 4 <= size; i += 4) {
            const Pair near = Pair{values[i], values[i + 1]} - means,
                       far = Pair{values[i + 2], values[i + 3]} - means;
            ab += near * near;
            cd += far * far;
        }
        double a = ab[0];
        for (; i < size; ++i) {
            const double distance = values[i] - mean;
            a += distance * distance;
        }
        return ((a + ab[1]) + (cd[0] + cd[1])) / static_cast<double>(size);
    }
    double downside_dev(double threshold) const;
    // In the header, so that the loop around it can keep the window in registers.
    double mean_abs_dev() const {
        if (is_flat()) return 0.0;
        const double mean = this->mean();
        double sum = -0.0;
        window_.each([&](double value) { sum += std::fabs(value - mean); });
        return sum / static_cast<double>(period());
    }

    // The second, third and fourth central moment. In the header, so that those which nobody reads are not
    // computed.
    struct Moments {
        double m2, m3, m4;
    };
    Moments central_moments() const {
        if (is_flat()) return {0.0, 0.0, 0.0};
        const double mean = this->mean(), count = static_cast<double>(period());
        double s2 = 0.0, s3 = 0.0, s4 = 0.0;
        window_.each([&](double value) {
            const double d = value - mean;
            s2 += d * d;
            s3 += d * (d * d);
            s4 += (d * d) * (d * d);
        });
        return {s2 / count, s3 / count, s4 / count};
    }

    void clear() {
        window_.clear();
        largest_ = {};
        sum_ = 0.0;
    }
    Json save() const;
    Status load(const Json& saved);

private:
    // Asked of the values themselves: the running sum has gathered rounding errors, and the mean lies beside
    // them.
    bool is_flat() const {
        const auto values = window_.slots();
        return !values.empty() && std::isfinite(values[0]) &&
               std::ranges::all_of(values, [&](double value) { return value == values[0]; });
    }

    // Takes the runs and no reference to the window, so that the compiler can keep the window in registers.
    static double sum_of(std::array<std::span<const double>, 2> runs);

    Ring<double> window_;
    double sum_ = 0.0;
    LargestSum largest_;
};

}  // namespace torvex
