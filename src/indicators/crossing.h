// The bar on which one series rises above another: it is above by more than the tolerance, and was not on the
// bar before. A bar without one of the two is forgotten together with the bar before it, so that no crossing is
// reported across a gap.
//
// a crosses below b where b crosses above a: over(CrossesAbove{}, b, a).
#pragma once

#include "indicators/ops/tolerance.h"
#include "runtime/operator.h"

namespace torvex {

struct CrossesAbove {
    using Step = bool(double, double);
    static constexpr std::array sources{"lhs", "rhs"};
    Tolerance tolerance{};
    std::optional<bool> was_above{};

    std::optional<bool> push(MaybeReal left, MaybeReal right) {
        if (!left || !right) return was_above.reset(), std::nullopt;
        const bool is_above = tolerance.is_above(*left, *right);
        const auto crosses = was_above ? std::optional(is_above > *was_above) : std::nullopt;
        was_above = is_above;
        return crosses;
    }
    Readiness readiness(Readiness sources) const { return sources.then(1); }
    static constexpr auto fields() {
        return std::tuple{parameter("tolerance", &CrossesAbove::tolerance),
                          state("prev", &CrossesAbove::was_above)};
    }
};

}  // namespace torvex
