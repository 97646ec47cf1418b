// What torvex tells of finished runs: the document of a run, and the submodules `metrics` and `montecarlo`.
#pragma once

#include "metrics/drawdowns.h"
#include "metrics/positions.h"
#include "montecarlo/montecarlo.h"
#include "python/src/toolkit/classes.h"

namespace torvex::python {

template <>
const ClassRow& class_row<Trade>();
template <>
const ClassRow& class_row<DrawdownSegment>();
template <>
const ClassRow& class_row<MonteCarloConfig>();

Functions evaluation_functions();

extern const char* const kMetricsDoc;
extern const char* const kResamplingDoc;

// Of the submodule `metrics`, by what they are given.
Functions return_functions();
Functions equity_functions();
Functions drawdown_functions();
Functions trade_functions();

Functions resampling_functions();

}  // namespace torvex::python
