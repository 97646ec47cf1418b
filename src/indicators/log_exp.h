// The logarithm of a series in any base, and its inverse, the power of that base.
#pragma once

#include <numbers>

#include "indicators/parameters.h"
#include "runtime/operator.h"

namespace torvex {

inline double expect_base(std::string_view function, double base) {
    if (is_base(base)) return base;
    throw InvariantFailure(
        fill("{} base must be a finite positive number distinct from 1.0, got {}", function, base));
}

// Nothing where the series is not positive.
struct Log {
    using Step = double(double);
    double base, log_of_base;

    explicit Log(double base = std::numbers::e)
        : base(expect_base("log", base)), log_of_base(base == std::numbers::e ? 1.0 : std::log(base)) {}

    MaybeReal push(double x) const { return x > 0.0 ? MaybeReal(std::log(x) / log_of_base) : MaybeReal(); }
    Readiness readiness(Readiness source) const { return source; }
    static constexpr auto fields() { return std::tuple{parameter("base", &Log::base)}; }
};

// Nothing where the power is not finite.
struct Exp {
    using Step = double(double);
    double base;

    explicit Exp(double base = std::numbers::e) : base(expect_base("exp", base)) {}

    MaybeReal push(double x) const {
        const double power = base == std::numbers::e ? std::exp(x) : std::pow(base, x);
        return if_finite(power);
    }
    Readiness readiness(Readiness source) const { return source; }
    static constexpr auto fields() { return std::tuple{parameter("base", &Exp::base)}; }
};

}  // namespace torvex
