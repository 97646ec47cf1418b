// How much more one symbol costs than another, on the bars where both have a price.
#pragma once

#include "indicators/ops/arithmetic.h"
#include "runtime/leaves/bar_field.h"
#include "runtime/leaves/pick.h"

namespace torvex {

inline Chain<Snapshot, double> pair_spread(const Symbol& left, const Symbol& right) {
    const auto close_of = [](const Symbol& symbol) {
        return over(Field{BarField::close}, Chain<Snapshot, Atom>(Pick::matching({symbol, {}})));
    };
    return over(SubOp(), close_of(left), close_of(right));
}

}  // namespace torvex
