// The last `period` pairs of reals with their running sums, and the moments that take a second pass over them.
#pragma once

#include "indicators/windows/outweighs.h"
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
            window_.push({x, y});
            return window_.is_full();
        }
        if (window_.oldest()[0] == 0.0 || window_.oldest()[1] == 0.0) [[unlikely]]
            follow_zeros(x, y);
        const auto [oldest_x, oldest_y] = window_.replace_oldest({x, y});
        sum_x_ = (x + sum_x_) - oldest_x;
        sum_y_ = (y + sum_y_) - oldest_y;
        if (may_outweigh(oldest_x, sum_x_)) [[unlikely]]
            sum_x_ = sum_without(oldest_x, 0, sum_x_, window_.runs());
        if (may_outweigh(oldest_y, sum_y_)) [[unlikely]]
            sum_y_ = sum_without(oldest_y, 1, sum_y_, window_.runs());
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
    }
    Json save() const;
    Status load(const Json& saved);

private:
    void follow_zeros(double x, double y);
    static double sum_of(std::size_t side, std::array<std::span<const Pair>, 2> runs);
    static double sum_without(double left, std::size_t side, double sum,
                              std::array<std::span<const Pair>, 2> runs) {
        return outweighs(left, sum, runs, [=](const Pair& pair) { return pair[side]; }) ? sum_of(side, runs)
                                                                                        : sum;
    }

    Ring<Pair> window_;
    double sum_x_ = 0.0, sum_y_ = 0.0;
};

}  // namespace torvex
