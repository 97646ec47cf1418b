// How many updates an indicator needs before it can be relied on. Counts saturate.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <limits>

namespace torvex {

constexpr std::uint64_t saturating_add(std::uint64_t left, std::uint64_t right) {
    return left > std::numeric_limits<std::uint64_t>::max() - right ? std::numeric_limits<std::uint64_t>::max()
                                                                    : left + right;
}

struct Readiness {
    std::uint64_t warm_up_bars = 0;   // updates until the first value
    std::uint64_t unstable_bars = 0;  // further updates that still show how a recursive smoother was seeded

    std::uint64_t stable_bars() const { return saturating_add(warm_up_bars, unstable_bars); }

    // The readiness of an operator that takes `bars` values more than its first, and settles in `unstable`.
    Readiness then(std::uint64_t bars, std::uint64_t unstable = 0) const {
        return {saturating_add(std::max<std::uint64_t>(warm_up_bars, 1), bars),
                saturating_add(unstable_bars, unstable)};
    }

    // What is left of it once its sources are ready.
    Readiness after(Readiness sources) const {
        return {warm_up_bars - std::min(warm_up_bars, sources.warm_up_bars),
                unstable_bars - std::min(unstable_bars, sources.unstable_bars)};
    }

    // Several chains side by side are ready with the slowest.
    static Readiness together(std::initializer_list<Readiness> chains) {
        std::uint64_t warm_up = 0, stable = 0;
        for (const Readiness& chain : chains) {
            warm_up = std::max(warm_up, chain.warm_up_bars);
            stable = std::max(stable, chain.stable_bars());
        }
        return {warm_up, stable - warm_up};
    }
};

}  // namespace torvex
