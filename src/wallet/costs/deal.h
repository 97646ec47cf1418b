// What a trade comes to where trading costs something.
#pragma once

#include "wallet/costs/trading_costs.h"
#include "wallet/order.h"

namespace torvex {

struct Deal {
    double price;       // for each unit, after spread and slippage
    double commission;  // on top

    // `traded` is signed, and `quoted` the price before costs.
    static Deal of(const TradingCosts& costs, double quoted, double traded, OrderKind kind, const Candle& bar) {
        const Side side = traded > 0.0 ? Side::buy : Side::sell;
        const double units = std::fabs(traded);
        // A limit order waits for its price instead of taking the market's.
        const double half_spread = kind == OrderKind::limit ? 0.0 : costs.spread.half_spread(quoted);
        const double price = costs.slippage.adjust(quoted + toward(side, half_spread), units, side, kind, bar);
        return {price, costs.commission.commission(units * price, units)};
    }
};

}  // namespace torvex
