// What the signals of both sides say: whether the long and the short one are to be entered and left.
#pragma once

#include "base/fields.h"
#include "wallet/order_kind.h"

namespace torvex {

struct Said {
    std::array<bool, 2> enter{}, exit{};  // by side

    bool enters(Side side) const { return enter[std::to_underlying(side)]; }
    bool leaves(Side side) const { return exit[std::to_underlying(side)]; }

    // With what was said before, as far as nothing speaks against that any more.
    Said after(const Said& before) const {
        Said all = *this;
        for (const std::size_t side : {0, 1}) {
            all.enter[side] |= before.enter[side] && !exit[side] && !enter[1 - side];
            all.exit[side] |= before.exit[side] && !enter[side];
        }
        return all;
    }

    bool operator==(const Said&) const = default;

    static constexpr const char* name = "struct Said";
    static constexpr auto fields() {
        return std::tuple{state("enter", &Said::enter), state("exit", &Said::exit)};
    }
};

}  // namespace torvex
