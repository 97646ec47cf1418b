// How the functions of `torvex.metrics` read their arguments.
#pragma once

#include "evaluation/year_doubts.h"
#include "metrics/settings.h"
#include "python/src/feed/column.h"
#include "python/src/toolkit/objects.h"

namespace torvex::python {

// A list, an array or a series of numbers, read where it lies. What pandas has moved by a row lacks a value at an end.
template <>
struct From<Column> {
    static Column convert(PyObject* object) {
        Column column = Column::of(object, "series");
        const std::span<const double> values = column.values();
        if (!values.empty() && (std::isnan(values.front()) || std::isnan(values.back()))) {
            warn(
                "the series has NaN at an end, as `pct_change()` leaves it, and most metrics then have no value: "
                "a slice such as `[1:]`, or in pandas `dropna()` leaves that out");
        }
        return column;
    }
};

inline MetricSettings no_settings(Arguments&) { return {}; }
// bars_per_year
inline MetricSettings take_year(Arguments& arguments) { return {.bars_per_year = arguments.take<double>()}; }
// risk_free_rate, bars_per_year
inline MetricSettings take_rate_and_year(Arguments& arguments) {
    const auto risk_free_rate = arguments.take<double>();
    warn_each(doubts_about_rate(risk_free_rate));
    return {.bars_per_year = arguments.take<double>(), .risk_free_rate = risk_free_rate};
}

}  // namespace torvex::python
