// Weighted moving average: the newest of the last `period` values weighs the most, the oldest the least.
#pragma once

#include "indicators/windows/wma_state.h"
#include "runtime/operator.h"

namespace torvex {

struct Wma {
    using Step = double(double);
    WmaState state;

    explicit Wma(std::size_t period) : state(period) {}

    MaybeReal push(double x) { return state.update(x); }
    void push_all(const Slice<double>& x, MaybeReal* averages) { state.update_all(x, averages); }
    bool is_full() const { return state.is_full(); }
    Readiness readiness(Readiness source) const { return source.then(state.period() - 1); }
    static constexpr auto fields() { return std::tuple{torvex::state("state", &Wma::state)}; }
};

}  // namespace torvex
