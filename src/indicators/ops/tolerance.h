// How far apart two reals must be to count as different, so that rounding noise decides no comparison.
#pragma once

#include "base/records.h"

namespace torvex {

struct Tolerance {
    double abs = 1e-12;  // in the units of the compared values
    double rel = 1e-9;   // of the larger magnitude

    // A given epsilon is a fixed distance, whatever the magnitude.
    static Tolerance of(std::optional<double> epsilon) {
        return epsilon ? Tolerance{*epsilon, 0.0} : Tolerance{};
    }

    // The distance up to which the two are equal: a finite one beside an infinite value too. A NaN epsilon is
    // none, as max keeps its first argument there.
    double deadband(double left, double right) const {
        const double largest = std::max(std::fabs(left), std::fabs(right));
        return std::max(rel * std::min(largest, std::numeric_limits<double>::max()), abs);
    }
    bool is_above(double left, double right) const { return left - right > deadband(left, right); }

    static constexpr const char* name = "struct Tolerance";
    static constexpr auto fields() {
        return std::tuple{state("abs", &Tolerance::abs), state("rel", &Tolerance::rel)};
    }
};

}  // namespace torvex
