// Wilder's directional movement: how much of a market's range is movement up, and how much is movement down.
#pragma once

#include "indicators/movement.h"
#include "indicators/smoothing.h"
#include "indicators/true_range.h"
#include "runtime/operator.h"

namespace torvex {

// The shares of the upward and of the downward movement in the true range, in percent.
struct Dmi {
    using Step = Lines(Candle);
    static constexpr std::array lines{"plus_di", "minus_di"};
    static constexpr bool keeps_value = true;
    std::optional<std::array<double, 3>> previous;  // high, low and close
    WilderState plus, minus, range;

    explicit Dmi(std::uint64_t period) : plus(period), minus(period), range(period) {}

    Maybe<Lines> push(const Candle& bar) {
        const std::array now{bar.high, bar.low, bar.close};
        if (!previous) return previous = now, std::nullopt;
        const double high = (*previous)[0], low = (*previous)[1], close = (*previous)[2];
        *previous = now;
        const double up = bar.high - high, down = low - bar.low;
        const double lead = up - down, least = kPriceRounding * std::fabs(bar.high);
        const double rise = value_if((lead > least) & (up > 0.0), up),
                     fall = value_if((lead < -least) & (down > 0.0), down), moved = true_range(bar, close);
        // A bar that one of the averages would skip is skipped by all, so that they are averages of the same
        // bars.
        if (!std::isfinite(rise + fall + moved)) [[unlikely]]
            return range.value() ? Maybe<Lines>(Lines(std::nan(""), std::nan(""))) : Maybe<Lines>();

        const MaybeReal up_average = plus.take(rise), down_average = minus.take(fall),
                        range_average = range.take(moved);
        if (!range_average) return {};
        return Lines(share(*up_average, *range_average), share(*down_average, *range_average));
    }
    Readiness readiness(Readiness source) const { return source.then(range.period(), range.settling_bars()); }
    static constexpr auto fields() {
        return std::tuple{gappy_state("prev", &Dmi::previous), state("plus_dm", &Dmi::plus),
                          state("minus_dm", &Dmi::minus), state("true_range", &Dmi::range)};
    }

private:
    static double share(double movement, double range) { return range == 0.0 ? 0.0 : movement * 100.0 / range; }
};

// How one-sided the movement is, smoothed: 0 without a direction, 100 in a straight line. A bar without a
// candle gives the last lines again.
struct Adx {
    using Step = Lines(Lines);
    static constexpr std::array sources{"dmi"};
    static constexpr std::array lines{"plus_di", "minus_di", "adx"};
    WilderState smoothed;
    MaybeReal plus, minus, adx;

    explicit Adx(std::uint64_t period) : smoothed(period) {}

    Maybe<Lines> push(const Maybe<Lines>& shares) {
        if (shares) {
            const double up = (*shares)[0], down = (*shares)[1], both = up + down;
            const MaybeReal average = smoothed.update(both == 0.0 ? 0.0 : std::fabs(up - down) * 100.0 / both);
            plus = up;
            minus = down;
            adx = average;
        }
        return value();
    }
    Maybe<Lines> value() const {
        if (!plus || !minus || !adx) return {};
        return Lines(*plus, *minus, *adx);
    }
    Readiness readiness(Readiness dmi) const {
        return dmi.then(smoothed.period() - 1, smoothed.settling_bars());
    }
    static constexpr auto fields() {
        return std::tuple{state("dx", &Adx::smoothed), state("plus_di", &Adx::plus),
                          state("minus_di", &Adx::minus), state("adx", &Adx::adx)};
    }
};

}  // namespace torvex
