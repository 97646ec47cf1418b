// What a caller may not have meant by the costs of trading: above all those that are never charged.
#pragma once

#include "evaluation/run_doubts.h"
#include "spec/costs/cost_config.h"

namespace torvex {

Doubts odd_costs(const BegunRun& run);

// Of costs for some intervals, on bars that don't tell theirs. The advice says how they would.
Doubts doubts_about_intervals(const CostConfig& costs, std::span<const Market::Series> series,
                              std::string_view advice);

// Of costs for symbols alone, none of which is among all that are traded by them.
Doubts doubts_about_names(const CostConfig& costs, std::span<const Market::Series> series);

}  // namespace torvex
