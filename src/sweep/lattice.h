// How far apart the values of a numeric axis lie, and in which order.
#pragma once

#include "sweep/grid.h"

namespace torvex {

enum class AxisScale : std::uint8_t {
    linear,
    log,
    index,  // by the places of the values in their list, whatever they are
};

// The places of an axis's values, from the lowest value to the highest, or as they are listed.
std::vector<std::size_t> places_in_order(const Axis& axis, bool as_listed);

// The values of an axis in their order, each with its distance from the first in steps of the grid.
struct Spacing {
    std::vector<std::size_t> places;
    std::vector<double> steps;  // for each of the places
    bool is_regular;            // every step is one
};

// An axis without a scale of its own is measured by that in which its values are more evenly spread. Refuses
// logarithms of values that have none.
Result<Spacing> spacing_of(const Axis& axis, std::optional<AxisScale> scale);

}  // namespace torvex
