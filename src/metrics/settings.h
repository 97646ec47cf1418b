// How the metrics of a run count time and money.
#pragma once

#include <optional>

namespace torvex {

struct MetricSettings {
    double bars_per_year = 1.0;               // turns what a bar gives into what a year does
    double risk_free_rate = 0.0;              // a year's, as a fraction
    std::optional<double> seconds_per_bar{};  // absent: holding times are told in bars alone

    double risk_free_per_bar() const { return bars_per_year > 0.0 ? risk_free_rate / bars_per_year : 0.0; }
};

}  // namespace torvex
