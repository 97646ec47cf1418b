// Relative strength index: how much of the recent movement was upward, from 0 to 100.
#pragma once

#include "indicators/movement.h"
#include "indicators/smoothing.h"
#include "runtime/operator.h"

namespace torvex {

struct Rsi {
    using Step = double(double);
    static constexpr Range spans{0, 100};
    MaybeReal prev;
    WilderState gain, loss;

    explicit Rsi(std::uint64_t period) : gain(period), loss(period) {}

    MaybeReal push(double x) {
        const MaybeReal before = std::exchange(prev, x);
        if (!before) return {};
        const double move = movement(*before, x);
        const MaybeReal up = gain.take(std::max(0.0, move));
        const MaybeReal down = loss.take(std::max(0.0, -move));
        if (!up || !down) return {};
        // Without losses the index is at its top, in a flat market too.
        return *down == 0.0 ? 100.0 : 100.0 - 100.0 / (*up / *down + 1.0);
    }
    Readiness readiness(Readiness source) const { return source.then(gain.period(), gain.settling_bars()); }
    static constexpr auto fields() {
        return std::tuple{state("prev", &Rsi::prev), state("gain", &Rsi::gain), state("loss", &Rsi::loss)};
    }
};

}  // namespace torvex
