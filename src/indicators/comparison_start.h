// The crossing of strategy documents: the bar on which a comparison begins to hold. It fires like CrossesAbove,
// and keeps the saved form of documents, which is that of a comparison joined with the changes of the same
// comparison.
#pragma once

#include "indicators/change.h"
#include "indicators/ops/comparisons.h"

namespace torvex {

template <std::derived_from<Comparison> Compare>
struct ComparisonChange : Change<bool> {
    using Step = bool(double, double);
    Stage<Compare> comparison;

    explicit ComparisonChange(Tolerance tolerance) : comparison(Compare(tolerance)) {}

    std::optional<bool> push(MaybeReal left, MaybeReal right) {
        return Change<bool>::push(comparison.push(left, right));
    }
    static constexpr auto stages() { return std::tuple{state("inner", &ComparisonChange::comparison)}; }
};

template <std::derived_from<Comparison> Compare>
struct ComparisonStart {
    using Step = bool(double, double);
    static constexpr bool saves_value = false;
    Stage<Compare> comparison;
    Stage<ComparisonChange<Compare>> change;

    explicit ComparisonStart(Tolerance tolerance = {})
        : comparison(Compare(tolerance)), change(ComparisonChange<Compare>(tolerance)) {}

    std::optional<bool> push(MaybeReal left, MaybeReal right) {
        const auto holds = comparison.push(left, right), changed = change.push(left, right);
        return changed ? std::optional(*holds && *changed) : std::nullopt;
    }
    Readiness readiness(Readiness sides) const { return sides.then(1); }
    static constexpr auto stages() {
        return std::tuple{state("lhs", &ComparisonStart::comparison), state("rhs", &ComparisonStart::change)};
    }
};

}  // namespace torvex
