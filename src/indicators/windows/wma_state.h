// The last `period` reals and their average, in which the newest weighs `period` times as much as the oldest.
#pragma once

#include "indicators/windows/blocks.h"

namespace torvex {

// A sample that is not finite makes the average not finite while it is held, and no longer. That of equal values is exactly
// their value: rules compare a price that stands still with its own average.
class WmaState {
public:
    explicit WmaState(std::size_t period);

    // The average once `period` samples have been pushed.
    MaybeReal update(double x) {
        return sums_.update(x) ? MaybeReal(average(sums_.whole(), sums_.origin(), most_, share_)) : MaybeReal();
    }
    // The same for several at once.
    void update_all(std::span<const MaybeReal> x, MaybeReal* averages) {
        sums_.update_all(
            x.size(), [x](std::size_t i) { return *x[i]; },
            [averages, most = most_, share = share_](std::size_t i, const Sums& sums, double origin) {
                averages[i] = average(sums, origin, most, share);
            });
    }
    bool is_full() const { return sums_.is_full(); }
    std::size_t period() const { return sums_.period(); }

    void clear() { sums_.clear(); }
    Json save() const;
    Status load(const Json& saved);

private:
    // Of distances from the origin. `running` adds up the plain sums on the way, so that what came in first weighs the most: in
    // the end of a block that is the newest sample, as it should be, and in the beginning the oldest. Taken from period + 1
    // times the plain sum, the beginning's weights are right, too.
    struct Sums {
        double plain = 0.0, running = 0.0;

        static double of(double x, double origin) { return x - origin; }
        friend Sums operator+(const Sums& sums, double x) {
            return {sums.plain + x, sums.running + (sums.plain + x)};
        }
        friend Sums operator+(double x, const Sums& newer) { return newer + x; }
        friend Sums operator+(const Sums& older, const Sums& newer) {
            return {newer.plain, older.running - newer.running};
        }
    };
    static double average(const Sums& sums, double origin, double most, double share) {
        return origin + (sums.plain * most + sums.running) * share;
    }

    Blocks<double, Sums> sums_;
    double most_, share_;  // one more than the greatest weight, and the share of the oldest sample
};

}  // namespace torvex
