// One of two series, as a condition says bar by bar. Both advance on every bar, and the chosen one is passed on
// as soon as it has a value.
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct IfElse {
    using Step = double(bool, double, double);
    static constexpr std::array sources{"cond", "then", "otherwise"};
    static constexpr bool fills_gaps = true;  // the series that is not chosen may lack its bar

    MaybeReal push(MaybeBool condition, MaybeReal then, MaybeReal otherwise) const {
        if (!condition) return nothing_like<double>(condition);
        return *condition ? then : otherwise;
    }
    Readiness readiness(Readiness sources) const { return sources; }
};

}  // namespace torvex
