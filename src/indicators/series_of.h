// What the chains of a strategy read of one symbol, whatever else a bar holds.
#pragma once

#include "indicators/makers.h"
#include "runtime/leaves/pick.h"

namespace torvex {

inline Chain<Snapshot, Atom> series_of(const Symbol& symbol) { return Pick::matching({symbol, {}}); }
inline Chain<Snapshot, double> close_of(const Symbol& symbol) {
    return over(make::field(BarField::close), series_of(symbol));
}

}  // namespace torvex
