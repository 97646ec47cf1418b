// The last `period` reals and their average, in which the newest weighs `period` times as much as the oldest.
#pragma once

#include "indicators/windows/outweighs.h"
#include "indicators/windows/zero_run.h"

namespace torvex {

// A sample that is not finite makes the average not finite while it is held, and no longer.
class WmaState {
public:
    explicit WmaState(std::size_t period);

    // The average once `period` samples have been pushed.
    MaybeReal update(double x) {
        const bool is_quiet = zeros_.fills(period(), x);
        if (!window_.is_full()) [[unlikely]] {
            window_.push(x);
            sum_ = x + sum_;
            weighted_ = static_cast<double>(window_.size()) * x + weighted_;
            return window_.is_full() ? MaybeReal(weighted_ / total_weight_) : MaybeReal();
        }
        const double oldest = window_.replace_oldest(x);
        // Taking the plain sum away lowers the weight of every sample by one.
        weighted_ = (weighted_ - sum_) + newest_weight_ * x;
        sum_ = (sum_ - oldest) + x;
        if (may_outweigh(oldest, sum_)) [[unlikely]] {
            if (outweighs(oldest, sum_, window_.runs())) std::tie(sum_, weighted_) = sums_of(window_.runs());
        }
        if (is_quiet) [[unlikely]]
            sum_ = weighted_ = 0.0;
        return weighted_ / total_weight_;
    }
    std::size_t period() const { return window_.capacity(); }

    void clear() {
        window_.clear();
        zeros_ = {};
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
    ZeroRun zeros_;
};

}  // namespace torvex
