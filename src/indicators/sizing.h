// Recipes for the size of a position, as a fraction of the account.
#pragma once

#include "runtime/chain.h"
#include "snapshot/snapshot.h"

namespace torvex {

// Notes on the size of a position that a number which it was made of is percent, though it should be a fraction. It is from
// the one on that nobody can mean.
Chain<Snapshot, double> noting_percent(Chain<Snapshot, double> size, const char* name, double number,
                                       double from);

// Loses `risk_frac` of the account when the price moves against the position by `atr_multiple` average true
// ranges: risk_frac * close / (atr_multiple * ATR(period)).
Result<Chain<Snapshot, double>> atr_risk(Chain<Snapshot, Atom> source, std::uint64_t period, double risk_frac,
                                         double atr_multiple);

// Gives the position the annual volatility `target`:
// target / (deviation of the last `window` log returns * sqrt(bars_per_year)).
Result<Chain<Snapshot, double>> vol_target(Chain<Snapshot, Atom> source, double target, std::size_t window,
                                           double bars_per_year);

// The same for returns of any kind.
Result<Chain<Snapshot, double>> vol_target_of_returns(Chain<Snapshot, double> returns, double target,
                                                      std::size_t window, double bars_per_year);

}  // namespace torvex
