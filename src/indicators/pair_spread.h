// How much more one symbol costs than another, on the bars where both have a price.
#pragma once

#include "indicators/series_of.h"

namespace torvex {

inline Chain<Snapshot, double> pair_spread(const Symbol& left, const Symbol& right) {
    return over(make::sub(), close_of(left), close_of(right));
}

}  // namespace torvex
