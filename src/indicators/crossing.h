// The bar on which one series rises above another: it is above by more than the tolerance, and was not on the
// bar before. A bar on which one of the two has no value gives no answer, and neither does the one after it: what
// happened meanwhile is no crossing. A bar that lacks their series is passed over.
#pragma once

#include "indicators/change.h"
#include "indicators/ops/comparisons.h"

namespace torvex {

struct CrossesAbove : BecameTrue {
    using Step = bool(double, double);
    static constexpr std::array sources{"lhs", "rhs"};
    Tolerance tolerance;

    explicit CrossesAbove(Tolerance tolerance = {}) : tolerance(tolerance) {}

    MaybeBool push(MaybeReal left, MaybeReal right) {
        if (!left || !right) return BecameTrue::push({});
        return BecameTrue::push(tolerance.is_above(*left, *right));
    }
    static constexpr auto fields() {
        return std::tuple_cat(std::tuple{parameter("tolerance", &CrossesAbove::tolerance)},
                              BecameTrue::fields());
    }
};

// The bar on which the first series falls below the second: there the second rises above the first. It is saved
// so.
struct CrossesBelow : CrossesAbove {
    static constexpr std::array sources{"rhs", "lhs"};
    using CrossesAbove::CrossesAbove;

    MaybeBool push(MaybeReal left, MaybeReal right) { return CrossesAbove::push(right, left); }
};

// The crossing of strategy documents, where GtOp crosses above and LtOp below. It fires on the same bars, but
// documents save it as a comparison that is joined with the changes of the same comparison.
template <std::derived_from<Comparison> Compare>
struct DocumentCrossing {
    using Step = bool(double, double);
    static constexpr bool saves_value = false;

    struct Changes : Change<bool> {
        using Step = bool(double, double);
        Stage<Compare> comparison;

        explicit Changes(Tolerance tolerance) : comparison(Compare(tolerance)) {}

        MaybeBool push(MaybeReal left, MaybeReal right) {
            return Change<bool>::push(comparison.push(left, right));
        }
        static constexpr auto stages() { return std::tuple{state("inner", &Changes::comparison)}; }
    };
    Stage<Compare> comparison;
    Stage<Changes> changes;

    explicit DocumentCrossing(Tolerance tolerance = {})
        : comparison(Compare(tolerance)), changes(Changes(tolerance)) {}

    MaybeBool push(MaybeReal left, MaybeReal right) {
        const MaybeBool changed = changes.push(left, right);
        comparison = changes.core().comparison;  // has compared the same
        return changed ? MaybeBool(*comparison.value() && *changed) : MaybeBool();
    }
    Readiness readiness(Readiness sides) const { return sides.then(1); }
    static constexpr auto stages() {
        return std::tuple{state("lhs", &DocumentCrossing::comparison),
                          state("rhs", &DocumentCrossing::changes)};
    }
};

}  // namespace torvex
