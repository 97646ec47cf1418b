// Wilder's moving average, seeded by the mean of its first `period` values.
#pragma once

#include "indicators/smoothing.h"
#include "runtime/operator.h"

namespace torvex {

struct Rma {
    using Step = double(double);
    WilderState state;

    explicit Rma(std::uint64_t period) : state(period) {}

    MaybeReal push(double x) { return state.update(x); }
    Readiness readiness(Readiness source) const {
        return source.then(state.period() - 1, state.settling_bars());
    }
    static constexpr auto fields() { return std::tuple{torvex::state("state", &Rma::state)}; }
};

}  // namespace torvex
