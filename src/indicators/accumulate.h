// Volume bars and dollar bars: one candle out of as many as it takes until the traded volume, or amount,
// reaches a threshold. What goes beyond it does not count for the next bar.
#pragma once

#include "indicators/bar_in_progress.h"
#include "indicators/parameters.h"
#include "runtime/operator.h"

namespace torvex {

struct VolumeMeasure {
    static double of(const Candle& bar) { return bar.volume; }
};
struct DollarMeasure {
    static double of(const Candle& bar) { return bar.typical() * bar.volume; }
};

template <class Measure>
struct Accumulate : BarInProgress {
    using Step = Candle(Candle);
    static constexpr std::array sources{"inner"};
    static constexpr bool saves_value = false;
    static constexpr bool loads_null = true, reads_volume = true;
    double threshold, total = 0.0;

    explicit Accumulate(double threshold) : threshold(threshold) {
        if (!is_threshold(threshold))
            throw InvariantFailure(fill("accumulate threshold must be finite and > 0, got {}", threshold));
    }

    Maybe<Candle> push(const Candle& bar) {
        take(bar);
        const double measure = Measure::of(bar);
        if (std::isfinite(measure) && measure > 0.0) total = total + measure;
        if (total < threshold) return {};
        total = 0.0;
        return finish();
    }
    Readiness readiness(Readiness source) const { return source; }
    static constexpr auto fields() {
        return std::tuple_cat(
            std::tuple{parameter("threshold", &Accumulate::threshold), state("total", &Accumulate::total)},
            BarInProgress::fields());
    }
};

}  // namespace torvex
