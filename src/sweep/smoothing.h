// Ranks a point of a grid by its neighbours, too: a lucky point among bad ones loses to a region where all are
// good.
#pragma once

#include <map>

#include "runtime/maybe.h"
#include "sweep/neighbourhood.h"

namespace torvex {

// The scales that a user sets: "log", or "FAST:linear" for one axis.
struct AxisScales {
    std::optional<AxisScale> for_all;
    std::map<std::string, AxisScale, std::less<>> by_axis;

    static Result<AxisScales> parse(std::string_view text);

    std::optional<AxisScale> of(std::string_view axis) const;
};

struct Smoothing {
    Kernel kernel;
    AxisScales scales = {};
    double min_support = 0.0;  // what a point has to find around it, to be ranked at all

    // Refuses what no key of this grid could be smoothed by.
    Status check(const Grid& grid) const;
};
Status check_min_support(double support);

struct SmoothedKey {
    // None for a point that has no key itself, or too few neighbours with one.
    MaybeReal value;
    // The weight of the neighbours with a key, 1 for a point that has all; none off a lattice.
    MaybeReal support;
};

// One key a point. Blocks don't touch, and neither do points that differ in a value which is no number.
Result<std::vector<SmoothedKey>> smoothed(const Grid& grid, std::span<const MaybeReal> keys,
                                          const Smoothing& smoothing);

}  // namespace torvex
