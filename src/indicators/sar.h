// Parabolic stop and reverse: a stop level that follows a trend ever closer, until a bar trades through it.
#pragma once

#include "indicators/movement.h"
#include "runtime/operator.h"

namespace torvex {

// A bar whose prices are not finite gives the level that was computed for it in advance, and changes no trend.
class Sar {
public:
    using Step = double(Candle);
    static constexpr bool keeps_value = true;

    static Result<Sar> with(double step, double max) {
        if (!(step > 0.0)) return refuse("SAR acceleration step must be positive");
        if (!(step <= max)) return refuse("SAR maximum must be at least the step");
        return Sar(step, max);
    }

    MaybeReal push(const Candle& bar) {
        if (!std::isfinite(bar.high + bar.low)) [[unlikely]]
            return bars_ == 2 ? MaybeReal(next_level_) : MaybeReal();
        MaybeReal level;
        if (bars_ == 2) {
            level = follow(bar);
        } else if (++bars_ == 2) {
            level = open(bar);
        }
        previous_high_ = bar.high;
        previous_low_ = bar.low;
        return level;
    }
    Readiness readiness(Readiness source) const { return source.then(1); }

    void clear() { *this = Sar(step_, max_); }
    // A trend whose prices were saved as null starts afresh.
    void loaded() {
        if (std::isnan(extreme_ + next_level_ + previous_high_ + previous_low_)) clear();
    }
    static constexpr auto fields() {
        return std::tuple{parameter("step", &Sar::step_),
                          parameter("max", &Sar::max_),
                          state("bars", &Sar::bars_),
                          state("is_long", &Sar::is_long_),
                          state("af", &Sar::acceleration_),
                          gappy_state("ep", &Sar::extreme_),
                          gappy_state("sar", &Sar::next_level_),
                          gappy_state("prev_high", &Sar::previous_high_),
                          gappy_state("prev_low", &Sar::previous_low_)};
    }

private:
    Sar(double step, double max) : step_(step), max_(max), acceleration_(step) {}

    // The second bar tells the direction of the first trend.
    double open(const Candle& bar) {
        const double up = bar.high - previous_high_, down = previous_low_ - bar.low;
        start_trend(!(down > 0.0 && down - up > kPriceRounding * std::fabs(bar.high)), bar);
        const double level = is_long_ ? previous_low_ : previous_high_;
        next_level_ = towards_extreme(level);
        return level;
    }

    double follow(const Candle& bar) {
        double level = next_level_;
        if (is_long_ ? bar.low <= level : bar.high >= level) {
            level = is_long_ ? above_bars(extreme_, bar) : below_bars(extreme_, bar);
            start_trend(!is_long_, bar);
        } else if (is_long_ ? bar.high > extreme_ : bar.low < extreme_) {
            extreme_ = is_long_ ? bar.high : bar.low;
            acceleration_ = std::min(acceleration_ + step_, max_);
        }
        const double next = towards_extreme(level);
        next_level_ = is_long_ ? below_bars(next, bar) : above_bars(next, bar);
        return level;
    }

    void start_trend(bool is_long, const Candle& bar) {
        is_long_ = is_long;
        acceleration_ = step_;
        extreme_ = is_long ? bar.high : bar.low;
    }
    double towards_extreme(double level) const { return level + acceleration_ * (extreme_ - level); }

    // The level of a long trend stays below the last two bars, that of a short one above them.
    double below_bars(double level, const Candle& bar) const {
        return std::min({level, previous_low_, bar.low});
    }
    double above_bars(double level, const Candle& bar) const {
        return std::max({level, previous_high_, bar.high});
    }

    double step_, max_;
    std::uint64_t bars_ = 0;  // 0, 1 or 2: the trend runs from the second bar on
    bool is_long_ = true;
    double acceleration_, extreme_ = 0.0, next_level_ = 0.0, previous_high_ = 0.0, previous_low_ = 0.0;
};

}  // namespace torvex
