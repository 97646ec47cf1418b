// Parabolic stop and reverse: a stop level that follows a trend ever closer, until a bar trades through it.
#pragma once

#include "runtime/operator.h"

namespace torvex {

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
        const double high = price(bar.high), low = price(bar.low);
        MaybeReal level;
        if (bars_ == 2) {
            level = follow(high, low);
        } else if (++bars_ == 2) {
            level = open(high, low);
        }
        previous_high_ = high;
        previous_low_ = low;
        return level;
    }
    Readiness readiness(Readiness source) const { return source.then(1); }

    void clear() { *this = Sar(step_, max_); }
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
    double open(double high, double low) {
        const double up = high - previous_high_, down = previous_low_ - low;
        start_trend(!(down > 0.0 && up < down), high, low);
        const double level = is_long_ ? previous_low_ : previous_high_;
        next_level_ = towards_extreme(level);
        return level;
    }

    double follow(double high, double low) {
        double level = next_level_;
        if (is_long_ ? low <= level : high >= level) {
            level = is_long_ ? above_bars(extreme_, high) : below_bars(extreme_, low);
            start_trend(!is_long_, high, low);
        } else {
            const double extreme = is_long_ ? highest(extreme_, high) : lowest(extreme_, low);
            if (extreme != extreme_) acceleration_ = std::min(acceleration_ + step_, max_);
            extreme_ = extreme;
        }
        const double next = towards_extreme(level);
        next_level_ = is_long_ ? below_bars(next, low) : above_bars(next, high);
        return level;
    }

    void start_trend(bool is_long, double high, double low) {
        is_long_ = is_long;
        acceleration_ = step_;
        extreme_ = is_long ? high : low;
    }
    double towards_extreme(double level) const { return level + acceleration_ * (extreme_ - level); }

    // The level of a long trend stays below the last two bars, that of a short one above them.
    double below_bars(double level, double low) const { return lowest(lowest(level, previous_low_), low); }
    double above_bars(double level, double high) const { return highest(highest(level, previous_high_), high); }

    // An infinite price is no price, and reads as NaN: it turns no trend, and the levels pass over it.
    static double price(double x) { return std::isfinite(x) ? x : std::numeric_limits<double>::quiet_NaN(); }
    static double highest(double held, double x) { return x > held || std::isnan(held) ? x : held; }
    static double lowest(double held, double x) { return x < held || std::isnan(held) ? x : held; }

    double step_, max_;
    std::uint64_t bars_ = 0;  // 0, 1 or 2: the trend runs from the second bar on
    bool is_long_ = true;
    double acceleration_, extreme_ = 0.0, next_level_ = 0.0, previous_high_ = 0.0, previous_low_ = 0.0;
};

}  // namespace torvex
