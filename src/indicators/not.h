// The negation of a signal.
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct Not {
    using Step = bool(bool);
    static constexpr std::array sources{"inner"};

    std::optional<bool> push(bool signal) const { return !signal; }
};

}  // namespace torvex
