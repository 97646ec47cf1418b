// A bar cadence such as 1m, 4h, 1d, 1w or 1M (a month).
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"

namespace torvex {

struct Frequency {
    enum class Unit : std::uint8_t { minute, hour, day, week, month };

    Unit unit;
    std::uint32_t count;  // at least 1

    static Result<Frequency> from_str(std::string_view text);
    std::string as_token() const;
    std::uint64_t seconds() const;  // a month counts as 30 days

    // Equal only in unit and count; ordered by duration first, so 60m stands before 1h.
    bool operator==(const Frequency&) const = default;
    std::strong_ordering operator<=>(const Frequency& other) const;
};

}  // namespace torvex
