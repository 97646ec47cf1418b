// The time from bar to bar, which interest and carry are charged for.
#pragma once

#include "market/time.h"
#include "wallet/paper/settings.h"

namespace torvex {

// The part of a year from an earlier bar to a later one, as far as their times tell it.
inline std::optional<double> years_between(std::optional<std::int64_t> earlier, std::optional<Timestamp> later,
                                           const PaperSettings& settings) {
    if (!earlier || !later || later->milliseconds <= *earlier) return settings.bar_year_fraction;
    return (static_cast<double>(later->milliseconds) - static_cast<double>(*earlier)) / 1000.0 /
           kSecondsPerYear;
}

}  // namespace torvex
