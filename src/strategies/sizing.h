// Recipes for the size of a position that read how the strategy has done. They have a size from the first bar
// on: what can say nothing before the strategy has traded answers `seed` until then, or it would never trade.
#pragma once

#include "strategies/book.h"

namespace torvex {

// The share of the account that `kelly_fraction` of the Kelly criterion asks for, after the last `window`
// trades: kelly_fraction * mean / variance of their returns, and nothing where they have lost on average. Equal gains have
// no variance, and leave it at the seed.
Result<Chain<Snapshot, double>> fractional_kelly(Joint<Book> book, std::size_t window, double kelly_fraction,
                                                 double seed);

// 1 at the peak of the equity, falling evenly to 0 where `max_drawdown` of it is lost. Scales another size.
Result<Chain<Snapshot, double>> drawdown_throttle(Joint<Book> book, double max_drawdown);

// Gives the strategy's own returns the annual volatility `target`.
Result<Chain<Snapshot, double>> equity_vol_target(Joint<Book> book, double target, std::size_t window,
                                                  double bars_per_year, double seed);

}  // namespace torvex
