// The last `period` pairs of reals with their moments.
#pragma once

#include "indicators/windows/blocks.h"

namespace torvex {

// A sample that is not finite makes the moments of its side not finite while it is held, and no longer. Equal
// values have a variance and a covariance of exactly 0.
class WindowCovariance {
public:
    using Pair = std::array<double, 2>;

    explicit WindowCovariance(std::size_t period) : sums_(period), share_(1.0 / static_cast<double>(period)) {}

    // Whether the window is full now.
    bool update(double x, double y) { return sums_.update({x, y}); }

    std::size_t period() const { return sums_.period(); }
    const Ring<Pair>& window() const { return sums_.window(); }

    struct Moments {
        double mean_x, mean_y, var_x, var_y, cov;
    };
    // Of a full window.
    Moments moments() const {
        const auto [x, y, xx, yy, xy] = sums_.whole();
        const auto [origin_x, origin_y] = sums_.origin();
        const double mean_x = x * share_, mean_y = y * share_;
        const double known = 0.0 * (x + y);  // NaN where one of the samples is not finite
        return {origin_x + mean_x, origin_y + mean_y, (xx - x * mean_x) * share_, (yy - y * mean_y) * share_,
                (xy - x * mean_y) * share_ + known};
    }

    void clear() { sums_.clear(); }
    Json save() const;
    Status load(const Json& saved);

private:
    // Of distances from the origin, and of their products.
    struct Sums {
        double x = 0.0, y = 0.0, xx = 0.0, yy = 0.0, xy = 0.0;

        static Sums of(const Pair& pair, const Pair& origin) {
            const double x = pair[0] - origin[0], y = pair[1] - origin[1];
            return {x, y, x * x, y * y, x * y};
        }
        Sums operator+(const Sums& newer) const {
            return {x + newer.x, y + newer.y, xx + newer.xx, yy + newer.yy, xy + newer.xy};
        }
    };

    Blocks<Pair, Sums> sums_;
    double share_;
};

}  // namespace torvex
