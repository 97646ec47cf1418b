// Moving-average convergence and divergence: how far a fast average is from a slow one, the average of that
// distance, and the difference of the two.
#pragma once

#include "indicators/smoothing.h"
#include "runtime/operator.h"

namespace torvex {

struct Macd {
    using Step = Lines(double);
    static constexpr std::array lines{"macd", "signal", "histogram"};
    EmaState fast, slow, signal;

    Macd(std::uint64_t fast, std::uint64_t slow, std::uint64_t signal)
        : fast(fast), slow(slow), signal(signal) {}

    Maybe<Lines> push(double x) {
        const double fast_average = fast.update(x);
        const double macd = fast_average - slow.update(x);
        const double average = signal.update(macd);
        return Lines(macd, average, macd - average);
    }
    // The two averages of the source settle side by side, and the signal after them.
    Readiness readiness(Readiness source) const {
        const std::uint64_t averages = std::max(fast.settling_bars(), slow.settling_bars());
        return source.then(0, saturating_add(averages, signal.settling_bars()));
    }
    static constexpr auto fields() {
        return std::tuple{state("fast", &Macd::fast), state("slow", &Macd::slow),
                          state("signal_ema", &Macd::signal)};
    }
};

}  // namespace torvex
