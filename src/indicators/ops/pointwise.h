// What the functions of the values of one bar have in common. Each gives a value on the bars where all its
// sources have one, is ready with them, keeps nothing between bars, and saves nothing but its sources.
#pragma once

#include "runtime/operator.h"

namespace torvex {

template <class Signature>
struct Pointwise {
    using Step = Signature;
    static constexpr bool saves_value = false;
    Readiness readiness(Readiness sources) const { return sources; }
};

}  // namespace torvex
