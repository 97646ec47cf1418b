// The last `period` reals with their mean and their spreads.
#pragma once

#include "indicators/windows/blocks.h"

namespace torvex {

// A sample that is not finite makes the mean and the spreads not finite while it is held, and no longer. Of equal values the
// mean is exactly their value, and the spreads are 0.
class WindowStats {
public:
    explicit WindowStats(std::size_t period) : sums_(period), share_(1.0 / static_cast<double>(period)) {}

    // Whether the window is full now. All that follows is for a full one.
    bool update(double x) { return sums_.update(x); }

    // The same for several at once: calls read(i, variance) for each.
    void update_all(std::span<const MaybeReal> x, auto read) {
        sums_.update_all(
            x.size(), [x](std::size_t i) { return *x[i]; },
            [read, share = share_](std::size_t i, const Sums& sums, double) { read(i, sums.variance(share)); });
    }
    bool is_full() const { return sums_.is_full(); }

    std::size_t period() const { return sums_.period(); }
    double mean() const { return sums_.origin() + sums_.whole().distances * share_; }
    double variance() const { return sums_.whole().variance(share_); }
    double downside_dev(double threshold) const;
    // In the header, so that the loop around it can keep the window in registers.
    double mean_abs_dev() const {
        const double mean = this->mean();
        double sum = 0.0;
        sums_.window().each([&](double value) { sum += std::fabs(value - mean); });
        return sum * share_;
    }

    // The second, third and fourth central moment. In the header, so that those which nobody reads are not
    // computed.
    struct Moments {
        double m2, m3, m4;
    };
    Moments central_moments() const {
        const double mean = this->mean();
        double s2 = 0.0, s3 = 0.0, s4 = 0.0;
        sums_.window().each([&](double value) {
            const double d = value - mean;
            s2 += d * d;
            s3 += d * (d * d);
            s4 += (d * d) * (d * d);
        });
        return {s2 * share_, s3 * share_, s4 * share_};
    }

    void clear() { sums_.clear(); }
    Json save() const;
    Status load(const Json& saved);

private:
    struct Sums {
        double distances = 0.0, squares = 0.0;

        static Sums of(double x, double origin) { return {x - origin, (x - origin) * (x - origin)}; }
        Sums operator+(const Sums& newer) const {
            return {distances + newer.distances, squares + newer.squares};
        }
        double variance(double share) const { return (squares - distances * (distances * share)) * share; }
    };

    Blocks<double, Sums> sums_;
    double share_;
};

}  // namespace torvex
