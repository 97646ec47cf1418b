// How much more one symbol costs than another, on the bars where both have a price.
#pragma once

#include "indicators/makers.h"
#include "runtime/leaves/pick.h"

namespace torvex {

inline Chain<Snapshot, double> pair_spread(const Symbol& left, const Symbol& right) {
    const auto close_of = [](const Symbol& symbol) {
        return over(make::field(BarField::close), Chain<Snapshot, Atom>(Pick::matching({symbol, {}})));
    };
    return over(make::sub(), close_of(left), close_of(right));
}

}  // namespace torvex
