// How far apart two reals must be before a comparison tells them apart. The default grows with their magnitude,
// so that rounding in an indicator never decides a signal.
#pragma once

#include <cmath>
#include <optional>

#include "base/fields.h"

namespace torvex {

struct Tolerance {
    double abs = 1e-12;
    double rel = 1e-9;

    Tolerance() = default;
    // A given epsilon is a fixed distance, whatever the magnitude.
    explicit Tolerance(std::optional<double> epsilon) {
        if (epsilon) abs = *epsilon, rel = 0.0;
    }

    double deadband(double left, double right) const {
        return larger(abs, rel * larger(std::fabs(left), std::fabs(right)));
    }
    static constexpr auto fields() {
        return std::tuple{state("abs", &Tolerance::abs), state("rel", &Tolerance::rel)};
    }

private:
    // Ignores a NaN like fmax, but is no call.
    static double larger(double a, double b) { return a > b || std::isnan(b) ? a : b; }
};

}  // namespace torvex
