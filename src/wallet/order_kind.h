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

// Whether an order guards a position, and only closes it.
constexpr bool is_protective(OrderKind kind) {
    return kind == OrderKind::stop || kind == OrderKind::take_profit;
}

}  // namespace torvex
