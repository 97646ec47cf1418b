#include "strategies/leg.h"

#include "strategies/position.h"

namespace torvex {

void protect(Wallet& account, const Symbol& symbol, const std::optional<Source>& stop,
             const std::optional<Source>& target) {
    const Size all = Size::position_fraction(1.0);
    if (const MaybeReal level = value_of(stop)) account.set_stop(symbol, *level, all);
    if (const MaybeReal level = value_of(target)) account.set_take_profit(symbol, *level, all);
}

void TradeRules::trade(Wallet& account, const Symbol& symbol, Position& position, bool rebalances) const {
    const MaybeReal size = sizing->value();
    if (!size) return;
    const bool is_long = position.is_long(), is_short = position.is_short();
    const auto set = [&](Side side) { account.set(symbol, side, Size::value_fraction(*size)); };
    const auto end_position = [&] {
        account.cancel_protective(symbol);
        position.end();
    };

    if (!is_long && holds(enter_long)) {
        set(Side::buy);
        end_position();
    } else if (!is_short && holds(enter_short)) {
        set(Side::sell);
        end_position();
    } else if ((is_long && holds(exit_long)) || (is_short && holds(exit_short))) {
        account.close(symbol);
        end_position();
    } else if (position.is_ending) {
        return;
    } else if (is_long) {
        if (rebalances) set(Side::buy);
        protect(account, symbol, long_stop, long_target);
    } else if (is_short) {
        if (rebalances) set(Side::sell);
        protect(account, symbol, short_stop, short_target);
    }
}

}  // namespace torvex
