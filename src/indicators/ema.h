// Exponential moving average, seeded by its first value.
#pragma once

#include "indicators/smoothing.h"
#include "runtime/operator.h"

namespace torvex {

struct Ema {
    using Step = double(double);
    EmaState state;

    explicit Ema(std::uint64_t period) : state(period) {}

    MaybeReal push(double x) { return state.update(x); }
    Readiness readiness(Readiness source) const { return source.then(0, state.settling_bars()); }
    static constexpr auto fields() { return std::tuple{torvex::state("state", &Ema::state)}; }
};

}  // namespace torvex
