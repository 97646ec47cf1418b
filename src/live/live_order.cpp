#include "live/live_order.h"

namespace torvex {

Status load(const Json& saved, OrderKind& kind, Reading) {
    static constexpr OrderKind kinds[] = {OrderKind::market, OrderKind::stop, OrderKind::take_profit,
                                          OrderKind::limit, OrderKind::liquidation};
    for (const OrderKind known : kinds) {
        if (saved == Json(text(known))) return kind = known, Status();
    }
    return refuse(invalid_value(saved, "a kind of order"));
}

}  // namespace torvex
