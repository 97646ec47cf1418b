// How much more one symbol costs than another, on the bars where both have a price.
#pragma once

#include "indicators/series_of.h"

namespace torvex {

inline Chain<Snapshot, double> pair_spread(Chain<Snapshot, Atom> left, Chain<Snapshot, Atom> right) {
    const auto close = [](Chain<Snapshot, Atom>& bars) {
        return over(make::field(BarField::close), std::move(bars));
    };
    return over(make::sub(), close(left), close(right));
}
inline Chain<Snapshot, double> pair_spread(const Symbol& left, const Symbol& right) {
    return pair_spread(series_of(left), series_of(right));
}

}  // namespace torvex
