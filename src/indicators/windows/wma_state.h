// The last `period` reals and their average, in which the newest weighs `period` times as much as the oldest.
#pragma once

#include "indicators/windows/window_sum.h"

namespace torvex {

// A sample that is not finite makes the average not finite while it is held, and no longer. That of equal values is exactly
// their value: rules compare a price that stands still with its own average.
class WmaState {
public:
    explicit WmaState(std::size_t period);

    // The average once `period` samples have been pushed.
    MaybeReal update(double x) {
        follow(x);
        if (equal_ >= period()) [[unlikely]] {
            if (equal_ == period()) add_up(x);
            return x;
        }
        if (!plain_.is_full()) [[unlikely]] {
            plain_.update(x);
            weighted_ = static_cast<double>(plain_.window().size()) * x + weighted_;
            return plain_.is_full() ? MaybeReal(weighted_ / total_weight_) : MaybeReal();
        }
        // Taking the plain sum away lowers the weight of every sample by one, and takes in its rounding errors on each bar.
        weighted_ = (weighted_ - plain_.sum()) + newest_weight_ * x;
        if (plain_.update(x)) [[unlikely]]
            weighted_ = weighted_sum_of(plain_.window().runs());
        return weighted_ / total_weight_;
    }
    std::size_t period() const { return plain_.period(); }

    void clear();
    Json save() const;
    Status load(const Json& saved);

private:
    void follow(double x) {
        equal_ = x == newest_ ? equal_ + 1 : 1;
        newest_ = x;
    }
    void add_up(double x) {
        plain_.update(x);
        plain_.add_up();
        weighted_ = weighted_sum_of(plain_.window().runs());
    }
    static double weighted_sum_of(std::array<std::span<const double>, 2> runs) {
        double sum = 0.0, weight = 0.0;
        for (const auto run : runs) {
            for (const double value : run) sum = ++weight * value + sum;
        }
        return sum;
    }

    WindowSum plain_;
    double weighted_ = 0.0;
    double newest_weight_, total_weight_;
    double newest_ = std::numeric_limits<double>::quiet_NaN();
    std::size_t equal_ = 0;  // of the newest samples
};

}  // namespace torvex
