#include "wallet/costs/commission.h"

namespace torvex {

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

}  // namespace torvex
