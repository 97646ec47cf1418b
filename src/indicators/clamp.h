// A series held between a lower and an upper bound. Where the bounds cross, the upper one holds.
#pragma once

#include "indicators/ops/arithmetic.h"
#include "runtime/over.h"

namespace torvex {

template <class In>
Chain<In, double> clamp(Chain<In, double> source, std::type_identity_t<Chain<In, double>> lower,
                        std::type_identity_t<Chain<In, double>> upper) {
    return over(MinOp(), over(MaxOp(), std::move(source), std::move(lower)), std::move(upper));
}

}  // namespace torvex
