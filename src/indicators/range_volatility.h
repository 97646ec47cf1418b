// The volatility of a bar, estimated from its four prices alone: the deviation of the logarithm of the price.
// Each estimator averages one variance term a bar over the last `period` bars.
#pragma once

#include "indicators/windows/window_sum.h"
#include "runtime/operator.h"

namespace torvex {

template <class Estimator>
struct RangeVolatility {
    using Step = double(Candle);
    WindowSum terms;

    explicit RangeVolatility(std::size_t period) : terms(period) {}

    MaybeReal push(const Candle& bar) {
        if (!terms.update(Estimator::term(bar))) return {};
        const double variance = terms.mean() * Estimator::scale;
        // Only a bar whose prices contradict each other, such as a high below the open, has a negative term.
        return variance < 0.0 && std::isfinite(variance) ? 0.0 : std::sqrt(variance);
    }
    Readiness readiness(Readiness source) const { return source.then(terms.period() - 1); }
    static constexpr auto fields() { return std::tuple{state("stats", &RangeVolatility::terms)}; }
};

// The distance from low to high.
struct ParkinsonTerm {
    static constexpr double scale = 0.36067376022224085;  // 1 / (4 ln 2)
    static double term(const Candle& bar) {
        const double range = std::log(bar.high / bar.low);
        return range * range;
    }
};

// The distance from low to high, and from open to close.
struct GarmanKlassTerm {
    static constexpr double scale = 1.0;
    static double term(const Candle& bar) {
        const double range = std::log(bar.high / bar.low), move = std::log(bar.close / bar.open);
        return -0.3862943611198906 * move * move + 0.5 * range * range;  // 1 - 2 ln 2
    }
};

// All four prices, whichever way the market drifts.
struct RogersSatchellTerm {
    static constexpr double scale = 1.0;
    static double term(const Candle& bar) {
        const auto [open, high, low, close, volume] = bar;
        return std::log(low / open) * std::log(low / close) + std::log(high / open) * std::log(high / close);
    }
};

using Parkinson = RangeVolatility<ParkinsonTerm>;
using GarmanKlass = RangeVolatility<GarmanKlassTerm>;
using RogersSatchell = RangeVolatility<RogersSatchellTerm>;

}  // namespace torvex
