// What somebody holds of a symbol, moved by fills: the same sum for an account, a run, a strategy and a book.
#pragma once

#include "base/records.h"
#include "wallet/rules.h"

namespace torvex {

// What a fill leaves of a position, exactly 0 where that is nothing. Parts that were bought and sold again add up
// to a remainder of roundings, which for a coin that costs next to nothing is more than a unit of another: so
// `most` remembers how much there was, as long as that makes a difference.
double after_fill(double held, double traded, std::optional<double>& most);

struct Held {
    double units = 0.0;  // signed
    std::optional<double> most{};

    void move(double traded) { units = after_fill(units, traded, most); }

    // The units alone, or with the most that there was.
    Json save() const;
    Status load(const Json& saved);
};

}  // namespace torvex
