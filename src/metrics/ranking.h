// What runs are ranked by: one metric of each, at the cost of what that metric needs.
//
//     const Result<Metric> metric = find_metric("sharpe");  // as users write it: once, before any run
//     RunFacts facts;                                       // one for each thread, which keeps its arrays
//     facts.turn_to(whole_run(report), settings);           // or a part of it: Slicer(report).cut(start, end)
//     const MaybeReal value = ranking_value(facts, *metric);
//
// Which values are better is in the metric's row: metric->row().better.
//
// Metrics of the section "costs" are defined where the slice says what was paid:
//
//     RunSlice run = whole_run(report);
//     run.costs = {.commission = ..., .slippage = ..., .total_without = whole_run(twin).total_return()};
#pragma once

#include "metrics/metric.h"
#include "metrics/run_facts.h"
#include "metrics/run_slice.h"

namespace torvex {

// Nothing for a run that was ruined, and where the metric is undefined or no finite number. Several metrics of
// one run share what they have in common.
MaybeReal ranking_value(RunFacts& run, Metric metric);

}  // namespace torvex
