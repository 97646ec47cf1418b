// The orders that wait in a paper wallet for a bar to fill them.
//
// An order that a run has left working, on an account that held something before, says how many units of its
// symbol it leaves alone: its target, its size and its trigger are about what is held beside them.
#pragma once

#include <algorithm>
#include <variant>

#include "market/candle.h"
#include "wallet/rules.h"
#include "wallet/wallet.h"

namespace torvex {

// --- market orders, filled at the open of the symbol's next bar ---

struct TargetOrder {
    double units;  // signed
    OrderId id;
    std::optional<double> holdings;

    static constexpr const char* name = "tuple variant Pending::Target";
    static constexpr auto fields() {
        return std::tuple{state("units", &TargetOrder::units), state("id", &TargetOrder::id),
                          added("holdings", &TargetOrder::holdings)};
    }
};

struct SizedOrder {
    Side side;
    Size size;
    OrderId id;
    std::optional<double> holdings;

    static constexpr const char* name = "tuple variant Pending::Sized";
    static constexpr auto fields() {
        return std::tuple{state("side", &SizedOrder::side), state("size", &SizedOrder::size),
                          state("id", &SizedOrder::id), added("holdings", &SizedOrder::holdings)};
    }
};

struct Pending : std::variant<TargetOrder, SizedOrder> {
    using variant::variant;

    OrderId id() const {
        return std::visit([](const auto& order) { return order.id; }, *this);
    }

    std::optional<double> holdings() const {
        return std::visit([](const auto& order) { return order.holdings; }, *this);
    }

    // {"Target": [units, id]} or {"Sized": [side, size, id]}, with the holdings behind them if there are any
    Json save() const;
    Status load(const Json& saved);
};

// --- resting orders, filled when a bar trades through their level ---

enum class Reached { falling, rising };

// What an order that rests at a level pays on a bar that reaches it: the level, or the open where the bar
// opened beyond it. Nothing for a bar that does not get there.
std::optional<double> price_at_level(double level, Reached reached, const Candle& bar);

struct ProtectiveOrder {
    double trigger;
    Size size;
    OrderId id;
    std::optional<double> holdings;

    static constexpr const char* name = "struct Leg";
    static constexpr auto fields() {
        return std::tuple{state("trigger", &ProtectiveOrder::trigger), state("size", &ProtectiveOrder::size),
                          state("id", &ProtectiveOrder::id), added("holdings", &ProtectiveOrder::holdings)};
    }
};

// Of a position: always at least one.
using ProtectiveOrders = Protective<ProtectiveOrder>;
template <>
inline const char* const ProtectiveOrders::name = "struct Protective";

// The signed units that each guards.
struct Guarded {
    double by_stop = 0.0, by_take_profit = 0.0;
};

// What a bar has set off. The stop wins where it reaches both.
struct Fired {
    OrderKind kind;
    double price;
    double position;  // what it guards
};
std::optional<Fired> fired(const ProtectiveOrders& orders, const Candle& bar, const Guarded& guarded);
std::optional<Fired> fired(const GuardedHolding& part, const Candle& bar);

// An order has filled. What guarded a position goes with it. Where the order has turned that round, what was submitted
// before it guarded the old side, and so did a level that the new side would already have reached before the bar. What is
// left was meant for the new side.
void drop_ended(ProtectiveOrders& orders, OrderId filled, const Guarded& before, const Guarded& after,
                double close_before);

struct RestingLimit {
    Side side;
    Size size;
    double limit;
    OrderId id;
    std::optional<double> holdings;

    static constexpr const char* name = "struct RestingLimit";
    static constexpr auto fields() {
        return std::tuple{state("side", &RestingLimit::side), state("size", &RestingLimit::size),
                          state("limit", &RestingLimit::limit), state("id", &RestingLimit::id),
                          added("holdings", &RestingLimit::holdings)};
    }
};

}  // namespace torvex
