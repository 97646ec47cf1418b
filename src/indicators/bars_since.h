// How many bars ago a signal last held; nothing until it has. A bar on which the signal has no value is not
// counted.
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct BarsSince {
    using Step = double(bool);
    std::optional<std::uint64_t> count{};

    MaybeReal push(MaybeBool signal) {
        if (signal) {
            if (*signal) {
                count = 0;
            } else if (count) {
                count = saturating_add(*count, 1);
            }
        }
        return count ? MaybeReal(static_cast<double>(*count)) : MaybeReal();
    }
    Readiness readiness(Readiness signal) const { return signal; }
    static constexpr auto fields() { return std::tuple{state("count", &BarsSince::count)}; }
};

}  // namespace torvex
