// The sum, the maximum and the minimum of all values since the first. A bar without a value leaves them as they
// were, and so does one whose value is no number.
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct CumSum {
    using Step = double(double);
    MaybeReal sum{};

    MaybeReal push(double x) {
        if (!std::isfinite(x)) [[unlikely]]
            return x;
        return sum = x + sum.value_or(0.0);
    }
    MaybeReal value() const { return sum; }
    static constexpr auto fields() { return std::tuple{state("value", &CumSum::sum)}; }
};

template <class Beats>
struct CumExtreme {
    using Step = double(double);
    MaybeReal extreme{};

    // Of equal values the newest stays.
    MaybeReal push(double x) {
        const bool holds = extreme && (Beats{}(*extreme, x) || std::isnan(x));
        return holds ? extreme : extreme = x;
    }
    MaybeReal value() const { return extreme; }
    static constexpr auto fields() { return std::tuple{state("value", &CumExtreme::extreme)}; }
};
using CumMax = CumExtreme<std::greater<double>>;
using CumMin = CumExtreme<std::less<double>>;

}  // namespace torvex
