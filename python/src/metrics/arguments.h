// How the functions of `torvex.metrics` read their arguments.
#pragma once

#include "metrics/settings.h"
#include "python/src/feed/column.h"
#include "python/src/toolkit/objects.h"

namespace torvex::python {

// A list, an array or a series of numbers, read where it lies.
template <>
struct From<Column> {
    static Column convert(PyObject* object) { return Column::of(object, "series"); }
};

inline MetricSettings no_settings(Arguments&) { return {}; }
// bars_per_year
inline MetricSettings take_year(Arguments& arguments) { return {.bars_per_year = arguments.take<double>()}; }
// risk_free_rate, bars_per_year
inline MetricSettings take_rate_and_year(Arguments& arguments) {
    const auto risk_free_rate = arguments.take<double>();
    return {.bars_per_year = arguments.take<double>(), .risk_free_rate = risk_free_rate};
}

}  // namespace torvex::python
