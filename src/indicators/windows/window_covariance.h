// The last `period` pairs of reals with their running sums, and the moments that take a second pass over them.
#pragma once

#include "indicators/windows/largest_sum.h"
#include "indicators/windows/ring.h"

namespace torvex {

// A sample that is not finite makes the moments of its side not finite while it is held, and no longer. Equal
// values have a variance and a covariance of exactly 0.
class WindowCovariance {
public:
    using Pair = std::array<double, 2>;

    explicit WindowCovariance(std::size_t period) : window_(period) {}

    // Whether the window is full now.
    bool update(double x, double y) {
        if (!window_.is_full()) {
            sum_x_ = x + sum_x_;
            sum_y_ = y + sum_y_;
            largest_x_.follow(sum_x_);
            largest_y_.follow(sum_y_);
            window_.push({x, y});
            return window_.is_full();
        }
        const auto [oldest_x, oldest_y] = window_.replace_oldest({x, y});
        sum_x_ = (x + sum_x_) - oldest_x;
        sum_y_ = (y + sum_y_) - oldest_y;
        if (largest_x_.dwarfs(sum_x_)) [[unlikely]] {
            if (helps_to_add_up(oldest_x, sum_x_)) largest_x_.restart(sum_x_ = sum_of(0, window_.runs()));
        }
        if (largest_y_.dwarfs(sum_y_)) [[unlikely]] {
            if (helps_to_add_up(oldest_y, sum_y_)) largest_y_.restart(sum_y_ = sum_of(1, window_.runs()));
        }
        return true;
    }

    std::size_t period() const { return window_.capacity(); }
    const Ring<Pair>& window() const { return window_; }

    struct Moments {
        double mean_x, mean_y, var_x, var_y, cov;
    };
    // Of a full window.
    Moments moments() const;

    void clear() {
        window_.clear();
        sum_x_ = sum_y_ = 0.0;
        largest_x_ = largest_y_ = {};
    }
    Json save() const;
    Status load(const Json& saved);

private:
    static double sum_of(std::size_t side, std::array<std::span<const Pair>, 2> runs);

    Ring<Pair> window_;
    double sum_x_ = 0.0, sum_y_ = 0.0;
    LargestSum largest_x_, largest_y_;
};

}  // namespace torvex
