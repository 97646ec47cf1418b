#include "wallet/costs/commission.h"

#include <ranges>

namespace torvex {
namespace {

constexpr std::size_t kDeepest = 128;

// Whether a value holds more than so many levels of lists and objects.
bool is_deeper(const Json& value, std::size_t levels) {
    const auto inner_is_deeper = [&](const Json& inner) { return levels == 0 || is_deeper(inner, levels - 1); };
    if (value.list()) return std::ranges::any_of(*value.list(), inner_is_deeper);
    return value.object() && std::ranges::any_of(*value.object() | std::views::values, inner_is_deeper);
}

}  // namespace

double CompositeCommission::commission(double notional, double units) const {
    double sum = 0.0;
    for (const CommissionModel& part : parts) sum += part.commission(notional, units);
    return sum;
}

double MaxCommission::commission(double notional, double units) const {
    return std::max(lhs->commission(notional, units), rhs->commission(notional, units));
}

double CommissionModel::commission(double notional, double units) const {
    return std::visit([&](const auto& model) { return model.commission(notional, units); }, *this);
}

Status CommissionModel::load(const Json& written) {
    if (is_deeper(written, kDeepest)) return refuse("commission models are nested too deeply");
    return torvex::load(written, static_cast<variant&>(*this));
}

}  // namespace torvex
