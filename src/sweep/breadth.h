// How many independent cases several series are worth: thirty that move together are hardly more than one.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace torvex {

// Values with ascending keys, by which those of two series are matched.
struct KeyedSeries {
    std::vector<std::int64_t> keys;
    std::vector<double> values;
};

struct PanelBreadth {
    double effective;         // from 1 for series that are all the same, to as many as there are
    double mean_correlation;  // over all pairs
    std::uint64_t members;    // series that are long enough to count
    std::uint64_t pairs;      // that could be correlated
};

// Series and pairs with fewer values in common than `least` don't count. Nothing where no pair is left.
std::optional<PanelBreadth> breadth_of(std::span<const KeyedSeries> series, std::size_t least);

}  // namespace torvex
