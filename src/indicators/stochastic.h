// Stochastic %K: where a value stands between the lowest and the highest of the last `period`, from 0 to 1.
// Over an Rsi it is the stochastic RSI.
#pragma once

#include "indicators/movement.h"
#include "indicators/windows/window_extreme.h"
#include "runtime/operator.h"

namespace torvex {

struct Stochastic {
    using Step = double(double);
    static constexpr Range spans{0, 1};
    WindowExtreme<Extreme::min> min;
    WindowExtreme<Extreme::max> max;

    explicit Stochastic(std::size_t period) : min(period), max(period) {}

    MaybeReal push(double x) {
        const MaybeReal lowest = min.update(x), highest = max.update(x);
        if (!lowest || !highest) return {};
        return stands_still(*lowest, *highest) ? 0.0 : (x - *lowest) / (*highest - *lowest);
    }
    Readiness readiness(Readiness source) const { return source.then(min.period() - 1); }
    static constexpr auto fields() {
        return std::tuple{state("min", &Stochastic::min), state("max", &Stochastic::max)};
    }
};

}  // namespace torvex
