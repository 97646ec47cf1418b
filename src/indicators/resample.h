// One candle out of every `every` candles, given on the bar that completes it.
#pragma once

#include "indicators/bar_in_progress.h"
#include "runtime/operator.h"

namespace torvex {

struct Resample : BarInProgress {
    using Step = Candle(Candle);
    static constexpr std::array sources{"inner"};
    static constexpr bool saves_value = false;
    std::uint64_t every;

    explicit Resample(std::uint64_t every) : every(every) {
        ensure(every > 0, "resample every must be greater than zero");
    }

    Maybe<Candle> push(const Candle& bar) {
        take(bar);
        return count >= every ? std::optional(finish()) : std::nullopt;
    }
    std::uint64_t built_of() const { return every; }
    Readiness readiness(Readiness source) const {
        return {saturating_add(source.warm_up_bars, every - 1), source.unstable_bars};
    }
    static constexpr auto fields() {
        return std::tuple_cat(std::tuple{parameter("every", &Resample::every)}, BarInProgress::fields());
    }
};

}  // namespace torvex
