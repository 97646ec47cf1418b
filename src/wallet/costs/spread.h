// The quoted spread, of which a trade that takes the market's price pays half.
#pragma once

#include <cmath>
#include <variant>

#include "base/records.h"

namespace torvex {

struct NoSpread {
    static constexpr const char* tag = "none";
    double half_spread(double) const { return 0.0; }
};

struct FixedBpsSpread {
    double bps;

    static constexpr const char* tag = "bps";
    static constexpr auto fields() { return std::tuple{state("bps", &FixedBpsSpread::bps)}; }
    double half_spread(double price) const { return std::fabs(price * bps) * 0.0001 * 0.5; }
};

struct FixedAbsoluteSpread {
    double amount;

    static constexpr const char* tag = "absolute";
    static constexpr auto fields() { return std::tuple{state("amount", &FixedAbsoluteSpread::amount)}; }
    double half_spread(double) const { return std::fabs(amount) * 0.5; }
};

struct SpreadModel : std::variant<NoSpread, FixedBpsSpread, FixedAbsoluteSpread> {
    using variant::variant;

    double half_spread(double price) const {
        return std::visit([&](const auto& model) { return model.half_spread(price); }, *this);
    }
};

}  // namespace torvex
