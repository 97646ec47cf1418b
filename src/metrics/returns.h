// What the returns of a run's bars are like. Returns are fractions, and so is all that is told of them.
//
// Sums go from left to right, and start at -0.0, to which every number can be added without changing it.
#pragma once

#include <span>
#include <vector>

#include "metrics/ratios.h"
#include "metrics/settings.h"
#include "metrics/sharpe.h"
#include "runtime/maybe.h"

namespace torvex {

// The return of each bar. After an equity of zero there is none to speak of: it reads as 0.
std::vector<double> per_bar_returns(std::span<const double> equity, double initial_equity);
// The same, in the memory that a list has already.
void per_bar_returns(std::span<const double> equity, double initial_equity, std::vector<double>& returns);

class Returns {
public:
    Returns() = default;
    // The returns are lent: most of what few ask for is summed up when the first does.
    Returns(std::span<const double> returns, const MetricSettings& settings);

    // An empty series has 0 for each of these. Best and worst are those among the numbers, whatever NaNs there
    // are.
    double mean() const { return mean_; }
    double best() const { return best_; }
    double worst() const { return worst_; }
    std::uint64_t positive() const { return positive_; }  // how many are above zero
    double positive_share() const { return share_of(static_cast<double>(positive_), count_); }
    double stddev() const;  // over one bar less than there are; 0 for fewer than two

    double variance() const { return share_of(squares_, count_); }  // over all bars
    // The third and fourth moment over all bars, the fourth less the 3 of a normal distribution. Returns that
    // are all but equal have neither.
    MaybeReal skewness() const;
    MaybeReal kurtosis() const;

    double annual_mean() const { return mean_ * settings_.bars_per_year; }
    double annual_volatility() const { return stddev() * root_of_year(); }

    // The annual mean above the risk-free rate: over the volatility, and over that of the bars below the rate
    // alone.
    MaybeReal sharpe() const;
    MaybeReal sortino() const;
    // What the bars above the risk-free rate gained beyond it, over what the others lost against it.
    MaybeReal omega() const;

    SharpeEstimate sharpe_estimate() const { return {sharpe(), skewness(), kurtosis(), count_}; }

private:
    double root_of_year() const { return std::sqrt(std::fmax(settings_.bars_per_year, 0.0)); }
    double annual_excess() const { return annual_mean() - settings_.risk_free_rate; }

    struct Sums {
        double cubes = -0.0, fourths = -0.0;                      // of the distances from the mean
        double gained = -0.0, lost = -0.0, squares_below = -0.0;  // against the risk-free return of a bar
    };
    const Sums& sums() const;

    MetricSettings settings_;
    std::span<const double> returns_;
    std::size_t count_ = 0;
    std::uint64_t positive_ = 0;
    double mean_ = 0.0, best_ = 0.0, worst_ = 0.0;
    double squares_ = -0.0;  // of the distances from the mean
    mutable std::optional<Sums> sums_;
};

}  // namespace torvex
