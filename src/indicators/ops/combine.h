// What the operators that join two chains bar by bar have in common. Each gives a value on the bars where both
// sides have one, keeps nothing between bars, and saves nothing but its sides.
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct Combine {
    static constexpr std::array sources{"lhs", "rhs"};
    static constexpr bool saves_value = false;
    Readiness readiness(Readiness sides) const { return sides; }
};

}  // namespace torvex
