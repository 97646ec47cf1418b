#include "metrics/growth.h"

#include "metrics/ratios.h"

namespace torvex {

Growth::Growth(std::span<const double> equity, double initial_equity, const MetricSettings& settings)
    : settings_(settings),
      bars_(equity.size()),
      initial_(initial_equity),
      final_(equity.empty() ? initial_equity : equity.back()) {}

MaybeReal Growth::annual() const {
    const double years = static_cast<double>(bars_) / settings_.bars_per_year;
    if (!(years > 0.0) || std::isinf(years) || !(initial_ > 0.0) || !(final_ >= 0.0)) return {};
    return std::pow(final_ / initial_, 1.0 / years) - 1.0;
}

MaybeReal Growth::calmar(const Drawdowns& drawdowns) const {
    const MaybeReal growth = annual();
    return growth ? ratio(*growth, drawdowns.deepest) : growth;
}

MaybeReal Growth::recovery_factor(const Drawdowns& drawdowns) const {
    return ratio(total(), drawdowns.deepest);
}

MaybeReal Growth::ulcer_performance(double ulcer_index) const {
    const MaybeReal growth = annual();
    return growth ? ratio(*growth - settings_.risk_free_rate, ulcer_index) : growth;
}

}  // namespace torvex
