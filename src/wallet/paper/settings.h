// How a paper account is run. Fixed once the wallet is built, and never part of its saved state.
#pragma once

#include <optional>
#include <string>

#include "base/error.h"
#include "market/frequency.h"

namespace torvex {

inline constexpr double kSecondsPerYear = 3.15576e7;  // 365.25 days

struct PaperSettings {
    double leverage = 1.0;              // multiplies orders that are sized as a share of the account
    std::optional<double> max_gross{};  // the exposure allowed, as a multiple of equity; else the leverage
    double margin_rate = 0.0;           // a year's interest on borrowed cash
    std::optional<double> maintenance_margin{};  // the ratio of equity to exposure below which all is closed
    std::optional<double> bar_year_fraction{};   // used for a bar whose time is not known
    std::optional<std::string> quote_ccy{};      // a label only

    double exposure_ceiling() const { return max_gross.value_or(leverage); }

    Status check() const;
};

// The part of a year that one bar of a cadence spans.
double year_fraction(Frequency frequency);

}  // namespace torvex
