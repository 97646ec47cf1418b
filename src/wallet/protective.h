// What closes a position once the price gets there: a stop, a take-profit, or both. A Leg is what somebody has of them:
// the level alone, what was asked for, or an order that waits for it.
#pragma once

#include <optional>

#include "base/fields.h"
#include "wallet/order_kind.h"

namespace torvex {

template <class Leg>
struct Protective {
    std::optional<Leg> stop{}, take_profit{};

    bool is_empty() const { return !stop && !take_profit; }

    std::optional<Leg>& of(OrderKind kind) { return kind == OrderKind::take_profit ? take_profit : stop; }
    const std::optional<Leg>& of(OrderKind kind) const {
        return kind == OrderKind::take_profit ? take_profit : stop;
    }

    std::array<std::optional<Leg>*, 2> both() { return {&stop, &take_profit}; }

    // Drops those whose ids the question holds for, and tells whether none is left.
    bool drop(auto is_to_go) {
        for (std::optional<Leg>* leg : both()) {
            if (*leg && is_to_go((*leg)->id)) leg->reset();
        }
        return is_empty();
    }

    static const char* const name;
    static constexpr auto fields() {
        return std::tuple{state("stop", &Protective::stop), state("take_profit", &Protective::take_profit)};
    }
};

// The prices at which an owner wants to be out of a position.
using ExitLevels = Protective<double>;
template <>
inline const char* const ExitLevels::name = "struct ProtectiveIntent";

}  // namespace torvex
