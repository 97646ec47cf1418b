#include "strategies/leg.h"

#include "wallet/rules.h"

namespace torvex {

void protect(Wallet& account, const Symbol& symbol, const std::optional<Source>& stop,
             const std::optional<Source>& target) {
    const Size all = Size::position_fraction(1.0);
    if (const MaybeReal level = value_of(stop)) account.set_stop(symbol, *level, all);
    if (const MaybeReal level = value_of(target)) account.set_take_profit(symbol, *level, all);
}

void LegRules::trade(Wallet& account, const Symbol& symbol, double held, bool rebalances) const {
    const MaybeReal size = sizing->value();
    if (!size) return;
    const bool is_long = held > kFlat, is_short = held < -kFlat;
    const auto set = [&](Side side) { account.set(symbol, side, Size::value_fraction(*size)); };

    if (holds(enter_long) && !is_long) {
        set(Side::buy);
        account.cancel_protective(symbol);
    } else if (holds(enter_short) && !is_short) {
        set(Side::sell);
        account.cancel_protective(symbol);
    } else if ((is_long && holds(exit_long)) || (is_short && holds(exit_short))) {
        account.close(symbol);
        account.cancel_protective(symbol);
    } else if (is_long) {
        if (rebalances) set(Side::buy);
        protect(account, symbol, long_stop, long_target);
    } else if (is_short) {
        if (rebalances) set(Side::sell);
        protect(account, symbol, short_stop, short_target);
    }
}

}  // namespace torvex
