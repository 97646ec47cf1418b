// How a strategy has done over the last `period` bars, as a value that other rules can read.
//
// The figures are annualised by the number of bars in a year, and the risk-free rate is a year's. Where the
// returns do not spread, or the equity has not fallen, a ratio to that has no value.
#pragma once

#include "strategies/shadow_run.h"

namespace torvex {

using TrailingMetric = Result<Chain<Snapshot, double>>;

TrailingMetric sharpe_of(ShadowRun run, std::uint64_t period, double bars_per_year, double risk_free_rate);
TrailingMetric sortino_of(ShadowRun run, std::uint64_t period, double bars_per_year, double risk_free_rate);
TrailingMetric volatility_of(ShadowRun run, std::uint64_t period, double bars_per_year);
TrailingMetric max_drawdown_of(ShadowRun run, std::uint64_t period);  // as a positive share of the peak
TrailingMetric calmar_of(ShadowRun run, std::uint64_t period, double bars_per_year);

}  // namespace torvex
