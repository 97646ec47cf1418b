// The rules that every account trades by: what counts as nothing, what a size stands for, and what an account
// can carry.
#pragma once

#include <algorithm>

#include "wallet/order.h"

namespace torvex {

inline constexpr double kFlat = 1e-8;       // a position this close to zero is none
inline constexpr double kRounding = 1e-12;  // and so is this share of what it is a remainder of

inline bool is_flat(double units, double remains_of = 0.0) {
    return std::fabs(units) <= std::max(kFlat, std::fabs(remains_of) * kRounding);
}

inline bool is_price(double price) { return std::isfinite(price) && price > 0.0; }

// How far an excess over an amount of money may go before it counts.
inline double tolerance(double amount) { return std::max(1.0, std::fabs(amount)) * 1e-8; }

// In how many steps an order is fitted to an account, whose costs depend on its size. One or two are enough unless it is so
// large for its bar that its own slippage decides.
inline constexpr int kFittingSteps = 64;

// What an order is sized against.
struct Means {
    double funds;
    double equity;
    double position;          // what is held of the order's symbol
    double deployment = 1.0;  // multiplies shares of the account
};

// The units that a size stands for at a price. Never negative: an account that has lost everything has nothing
// to share out.
double units_of(const Size& size, double price, const Means& means);

// Whether an order only makes a position smaller. Nothing may stand in the way of that: no lack of cash, for a
// short that has become too dear has to be left all the same.
inline bool only_shrinks(double held, double target) {
    return is_flat(target, held) || (held * target > 0.0 && std::fabs(target) <= std::fabs(held));
}

// When an order fills among others. What makes a position smaller makes room for what makes one larger, so it
// goes first; then what brings cash in goes before what spends it, and otherwise the older order.
struct Turn {
    bool grows, buys;
    OrderId id;

    Turn(double held, double target, OrderId id)
        : grows(!only_shrinks(held, target)), buys(!(target <= held)), id(id) {}
    auto operator<=>(const Turn&) const = default;
};

// How much exposure an account may carry, as a multiple of its equity. One that may not carry more than it owns
// can't borrow: its cash must cover what it buys.
struct Ceiling {
    double multiple;

    bool lacks_cash(double cost, double funds) const {
        return multiple <= 1.0 && cost - funds > tolerance(funds);
    }

    // Whether a position of this gross value is too much beside the gross value of all others.
    bool is_exceeded(double gross, double equity, double others) const {
        const double room = multiple * equity - others;
        return std::isnan(others) || gross - room > std::max(tolerance(gross), tolerance(equity));
    }
};

}  // namespace torvex
