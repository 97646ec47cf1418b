// The values of a series in ascending order, sorted only as far as it is asked for: a few ranks of many values
// cost a fraction of sorting them all. A NaN has no place in an order, so that all that is asked for is NaN where
// there is one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/maybe.h"

namespace torvex {

class Ranked {
public:
    Ranked() = default;
    explicit Ranked(std::span<const double> values) { read(values); }

    // Ranks these values from here on, in the memory of the last ones.
    void read(std::span<const double> values);

    // An empty series has 0 for each of these.
    double median();
    // The loss that a share of `confidence` of all bars stays within, and the mean of the losses from there on.
    // A loss is positive.
    double value_at_risk(double confidence);
    double conditional_value_at_risk(double confidence);

    // How many times as far the best twentieth of the values reaches as the worst.
    MaybeReal tail_ratio();

private:
    // What a series has instead of ranks: 0 where it is empty, and NaN where it holds one.
    MaybeReal unranked() const;
    double at(std::size_t rank);
    // Between two ranks the values are joined by a straight line.
    double quantile(double p);

    std::vector<std::int64_t> keys_;
    bool has_nan_ = false;
    // The ranks whose values are in their places, ascending, and one past the last.
    std::vector<std::size_t> settled_;
};

}  // namespace torvex
