#include "wallet/rules.h"

#include <algorithm>

namespace torvex {

double units_of(const Size& size, double price, const Means& means) {
    const double number = std::fabs(size.number);
    const auto share_of = [&](double money) {
        return price > 0.0 ? std::max(money, 0.0) * number / price * means.deployment : 0.0;
    };
    switch (size.kind) {
        case Size::Kind::funds_fraction:
            return share_of(means.funds);
        case Size::Kind::value_fraction:
            return share_of(means.equity);
        case Size::Kind::position_fraction:
            return std::fabs(size.number * means.position);
        default:
            return number;
    }
}

}  // namespace torvex
