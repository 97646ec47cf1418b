// How broad the top of a smoothed grid is. A single point is an accident of the bars; a plateau is something to
// trust.
#pragma once

#include "metrics/metric.h"
#include "sweep/smoothing.h"

namespace torvex {

// How many points the largest region has in which each is within 5% of the best and next to another one, along one
// numeric axis at a time.
std::size_t plateau_size(const Grid& grid, std::span<const SmoothedKey> keys, Better better,
                         const AxisScales& scales);

}  // namespace torvex
