// The two recursive averages that indicators are built on. A sample that is not finite gives an average that
// is not finite either, and then counts for nothing: the next one goes on from the average before it.
#pragma once

#include "base/fields.h"
#include "runtime/maybe.h"

namespace torvex {

// How many samples it takes until the first one weighs less than 0.1%, when each keeps `rest` of the weight.
std::uint64_t settling_bars(double rest);

// alpha = 2 / (period + 1); the first sample is the first average.
class EmaState {
public:
    explicit EmaState(std::uint64_t period);

    double update(double x) {
        if (!std::isfinite(x)) [[unlikely]]
            return x;
        value_ = value_ ? x * alpha_ + rest_ * *value_ : x;
        return *value_;
    }
    std::uint64_t settling_bars() const { return torvex::settling_bars(rest_); }

    void clear() { value_ = {}; }
    Json save() const;
    Status load(const Json& saved);

private:
    double alpha_, rest_;  // the shares of a new sample, and of the average before it
    MaybeReal value_;
};

// alpha = 1 / period; the mean of the first `period` samples is the first average.
class WilderState {
public:
    explicit WilderState(std::uint64_t period) : period_(period) {}

    MaybeReal update(double x) {
        if (!std::isfinite(x)) [[unlikely]]
            return value_ ? MaybeReal(x) : MaybeReal();
        return take(x);
    }
    // The same for a sample that is known to be finite.
    MaybeReal take(double x) {
        const double period = static_cast<double>(period_);
        if (value_) {
            value_ = ((period - 1.0) * *value_ + x) / period;
        } else {
            sum_ = x + sum_;
            if (++seen_ == period_) value_ = sum_ / period;
        }
        return value_;
    }
    MaybeReal value() const { return value_; }
    std::uint64_t period() const { return period_; }
    std::uint64_t settling_bars() const;

    void clear() { *this = WilderState(period_); }
    Json save() const;
    Status load(const Json& saved);

private:
    std::uint64_t period_;
    double sum_ = 0.0;
    // Between the two reals: side by side, the compiler would load and store them as one pair, and each bar
    // would wait for the store of the last.
    std::uint64_t seen_ = 0;
    MaybeReal value_;
};

}  // namespace torvex
