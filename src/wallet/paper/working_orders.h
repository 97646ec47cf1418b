// The orders that wait in a paper wallet for a bar to fill them.
//
// An order of a run on an account that held something before says how many units of its symbol are the user's:
// its target, its size and its trigger are about what is held beside them.
#pragma once

#include <algorithm>
#include <variant>

#include "market/candle.h"
#include "wallet/rules.h"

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

// How close to a level a price has reached it. Coins that cost next to nothing need a share of the level:
// beside their prices any fixed distance is a fortune.
inline double touch(double level) { return 1e-8 * std::min(1.0, std::fabs(level)); }

enum class Reached { falling, rising };

// What an order that rests at a level pays on a bar that reaches it: the level, or the open where the bar
// opened beyond it. Nothing for a bar that does not get there.
std::optional<double> price_at_level(double level, Reached reached, const Candle& bar);

struct Leg {
    double trigger;
    Size size;
    OrderId id;
    std::optional<double> holdings;

    static constexpr const char* name = "struct Leg";
    static constexpr auto fields() {
        return std::tuple{state("trigger", &Leg::trigger), state("size", &Leg::size), state("id", &Leg::id),
                          added("holdings", &Leg::holdings)};
    }
};

// What guards a position: always at least one leg.
struct Protective {
    std::optional<Leg> stop, take_profit;

    bool is_empty() const { return !stop && !take_profit; }

    // The signed units that each leg guards.
    struct Guarded {
        double by_stop = 0.0, by_take_profit = 0.0;
    };

    struct Fired {
        Leg leg;
        OrderKind kind;
        double price;
        double position;  // what the leg guards
    };
    // The stop wins where a bar reaches both legs.
    std::optional<Fired> fired(const Candle& bar, const Guarded& guarded) const;

    // Drops the legs that the question does not hold for.
    void keep(auto holds) {
        if (stop && !holds(*stop)) stop.reset();
        if (take_profit && !holds(*take_profit)) take_profit.reset();
    }

    // An order has filled. A leg goes with what it guarded. Where the order has turned that round, what was
    // submitted before it guarded the old side, and so did a leg that the new side would already have set off
    // before the bar. What is left was meant for the new side.
    void keep_after(OrderId order, const Guarded& before, const Guarded& after, double close_before);

    static constexpr const char* name = "struct Protective";
    static constexpr auto fields() {
        return std::tuple{state("stop", &Protective::stop), state("take_profit", &Protective::take_profit)};
    }
};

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
