// Which way an order trades, and what made it trade.
#pragma once

#include <cstdint>

namespace torvex {

enum class Side : std::uint8_t { buy, sell };

enum class OrderKind : std::uint8_t {
    market,
    stop,
    take_profit,
    limit,
    liquidation,  // the account closed the position itself after a margin breach
};

}  // namespace torvex
