// What a caller may not have meant by the costs of trading: above all those that are never charged.
#pragma once

#include "evaluation/account_settings.h"
#include "evaluation/run_doubts.h"

namespace torvex {

Doubts odd_costs(const BegunRun& run);

// Of costs for some intervals, on bars that don't tell theirs. The advice says how they would.
Doubts doubts_about_intervals(const CostConfig& costs, std::span<const Market::Series> series,
                              std::string_view advice);

// Of the account that each run of a search opens, on one of these markets.
Doubts doubts_about_costs(const AccountSettings& account, std::span<const Market* const> markets);

}  // namespace torvex
