// How many bars ago a signal last held; nothing until it has. A bar on which the signal has no value is not
// counted, nor one that lacks its series.
#pragma once

#include "runtime/operator.h"

namespace torvex {

struct BarsSince {
    using Step = double(bool);
    static constexpr bool fills_gaps = true;
    std::optional<std::uint64_t> count{};

    MaybeReal push(MaybeBool signal) {
        if (signal && !lacks_bar(signal)) {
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
