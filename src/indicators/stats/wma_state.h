// The last `period` reals and their average, in which the newest weighs `period` times as much as the oldest.
#pragma once

#include "indicators/stats/ring.h"

namespace torvex {

// A sample that is not finite makes the average not finite while it is held, and no longer.
class WmaState {
public:
    explicit WmaState(std::size_t period);

    // The average once `period` samples have been pushed.
    MaybeReal update(double x) {
        if (!window_.is_full()) [[unlikely]] {
            window_.push(x);
            sums_ = sums_.with(x, window_.size());
            return window_.is_full() ? MaybeReal(sums_.weighted / total_weight_) : MaybeReal();
        }
        const double oldest = window_.oldest();
        window_.push(x);
        // Taking the plain sum away lowers the weight of every sample by one.
        sums_ = {(sums_.plain - oldest) + x, (sums_.weighted - sums_.plain) + newest_weight_ * x};
        if (!std::isfinite(oldest)) [[unlikely]]
            sums_ = sums_of(window_.runs());
        return sums_.weighted / total_weight_;
    }
    std::size_t period() const { return window_.capacity(); }

    void clear() {
        window_.clear();
        sums_ = {};
    }
    Json save() const;
    Status load(const Json& saved);

private:
    struct Sums {
        double plain = 0.0, weighted = 0.0;

        Sums with(double x, std::size_t weight) const {
            return {plain + x, weighted + static_cast<double>(weight) * x};
        }
    };
    // Takes no reference to the window, which therefore can live in registers.
    static Sums sums_of(std::array<std::span<const double>, 2> runs);

    Ring<double> window_;
    double newest_weight_, total_weight_;
    Sums sums_;
};

}  // namespace torvex
