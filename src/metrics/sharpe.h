// How much a Sharpe ratio that was observed says about the true one. Ratios are annual.
#pragma once

#include "runtime/maybe.h"

namespace torvex {

// A Sharpe ratio and the shape of the returns that it comes from.
struct SharpeEstimate {
    MaybeReal sharpe, skewness, kurtosis;  // the kurtosis of a normal distribution is 0
    std::uint64_t returns;
};

// The probability that the true ratio lies above the benchmark.
MaybeReal probabilistic_sharpe(const SharpeEstimate& estimate, double bars_per_year, double benchmark);

// The best ratio that this many worthless trials reach by luck, when their ratios have this variance.
MaybeReal expected_max_sharpe(std::uint64_t trials, double variance);

// The probability that the best of several trials is better than luck alone explains.
MaybeReal deflated_sharpe(const SharpeEstimate& estimate, double bars_per_year, std::uint64_t trials,
                          double variance);

}  // namespace torvex
