// How far apart two reals must be to count as different, so that rounding noise decides no comparison.
#pragma once

#include "base/fields.h"

namespace torvex {

struct Tolerance {
    double abs = 1e-12;  // in the units of the compared values
    double rel = 1e-9;   // of the larger magnitude

    // A given epsilon is a fixed distance, whatever the magnitude.
    static Tolerance of(std::optional<double> epsilon) {
        return epsilon ? Tolerance{*epsilon, 0.0} : Tolerance{};
    }

    // The distance up to which the two are equal.
    double deadband(double left, double right) const {
        return larger(abs, rel * larger(std::fabs(left), std::fabs(right)));
    }
    bool is_above(double left, double right) const { return left - right > deadband(left, right); }

    static constexpr const char* name = "struct Tolerance";
    static constexpr auto fields() {
        return std::tuple{state("abs", &Tolerance::abs), state("rel", &Tolerance::rel)};
    }

private:
    // Ignores a NaN beside a number, as fmax does, but stays a plain instruction or two.
    static double larger(double left, double right) {
        return left >= right || std::isnan(right) ? left : right;
    }
};

}  // namespace torvex
