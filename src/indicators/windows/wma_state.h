// The last `period` reals and their average, in which the newest weighs `period` times as much as the oldest.
#pragma once

#include "indicators/windows/largest_sum.h"
#include "indicators/windows/ring.h"

namespace torvex {

// A sample that is not finite makes the average not finite while it is held, and no longer.
class WmaState {
public:
    explicit WmaState(std::size_t period);

    // The average once `period` samples have been pushed.
    MaybeReal update(double x) {
        if (!window_.is_full()) [[unlikely]] {
            window_.push(x);
            sum_ = x + sum_;
            largest_.follow(sum_);
            weighted_ = static_cast<double>(window_.size()) * x + weighted_;
            return window_.is_full() ? MaybeReal(weighted_ / total_weight_) : MaybeReal();
        }
        const double oldest = window_.replace_oldest(x);
        // Taking the plain sum away lowers the weight of every sample by one, and takes in its rounding errors on each bar.
        weighted_ = (weighted_ - sum_) + newest_weight_ * x;
        sum_ = (sum_ - oldest) + x;
        if (largest_.dwarfs(sum_)) [[unlikely]] {
            if (helps_to_add_up(oldest, sum_)) {
                std::tie(sum_, weighted_) = sums_of(window_.runs());
                largest_.restart(sum_);
            }
        }
        return weighted_ / total_weight_;
    }
    std::size_t period() const { return window_.capacity(); }

    void clear() {
        window_.clear();
        largest_ = {};
        sum_ = weighted_ = 0.0;
    }
    Json save() const;
    Status load(const Json& saved);

private:
    // The plain and the weighted sum. In the header and without a reference to the window, so that the loop
    // around it can keep everything in registers.
    static std::pair<double, double> sums_of(std::array<std::span<const double>, 2> runs) {
        double sum = 0.0, weighted = 0.0, weight = 0.0;
        for (const auto run : runs) {
            for (const double value : run) {
                sum = value + sum;
                weighted = ++weight * value + weighted;
            }
        }
        return {sum, weighted};
    }

    // The two sums stand apart: side by side, the compiler would load and store them as one pair, and each bar
    // would wait for the store of the last.
    double sum_ = 0.0;
    Ring<double> window_;
    double weighted_ = 0.0;
    double newest_weight_, total_weight_;
    LargestSum largest_;
};

}  // namespace torvex
