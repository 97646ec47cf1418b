// What a user wants of a provider, and the words for it: "4h", "2024-01-31", "30d ago".
#pragma once

#include <chrono>
#include <optional>

#include "market/frequency.h"

namespace torvex {

// The bars of a symbol that open within a span of time, in milliseconds since 1970.
struct Wanted {
    std::string symbol;  // as the provider writes it
    Frequency interval;
    std::int64_t since;
    std::optional<std::int64_t> until;  // no longer wanted; up to now where it is absent

    bool includes(std::int64_t opened) const { return opened >= since && (!until || opened < *until); }

    // Days stand for their first moment, UTC.
    static Result<Wanted> from_words(std::string_view symbol, std::string_view interval, std::string_view since,
                                     std::optional<std::string_view> until);
};

// A number and a unit, or the unit alone.
Result<Frequency> parse_interval(std::string_view token);

Result<std::chrono::sys_days> parse_date(std::string_view token, std::chrono::sys_days today);

}  // namespace torvex
