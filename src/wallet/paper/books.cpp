#include "wallet/paper/books.h"

#include <algorithm>

namespace torvex {

const TradingCosts& Books::costs_of(const Symbol& symbol) const {
    static const TradingCosts free;
    const TradingCosts* own = costs.find(symbol);
    return own ? *own : free;
}

bool Books::lacks_cash(double cost) const {
    return settings.is_cash_account() && cost - account.funds > tolerance(account.funds);
}

bool Books::exceeds_ceiling(double gross, double equity, double rest_gross) const {
    const double room = settings.exposure_ceiling() * equity - rest_gross;
    return std::isnan(rest_gross) || gross - room > std::fmax(tolerance(gross), tolerance(equity));
}

double Books::units_of(const Size& size, double price, double equity, double position) const {
    const double number = std::fabs(size.number);
    // An account that has lost everything has nothing to share out.
    const auto share_of = [&](double money) {
        return price > 0.0 ? std::max(money, 0.0) * number / price * settings.leverage : 0.0;
    };
    switch (size.kind) {
        case Size::Kind::funds_fraction:
            return share_of(account.funds);
        case Size::Kind::value_fraction:
            return share_of(equity);
        case Size::Kind::position_fraction:
            return std::fabs(size.number * position);
        default:
            return number;
    }
}

double Books::target_of(const Pending& order, const Symbol& symbol, double price, double equity) const {
    if (const auto* target = std::get_if<TargetOrder>(&order)) return target->units;
    const auto& sized = std::get<SizedOrder>(order);
    return toward(sized.side, units_of(sized.size, price, equity, account.position(symbol)));
}

}  // namespace torvex
