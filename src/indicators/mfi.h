// Money flow index: the share of the money that changed hands at rising prices, in percent, over the last
// `period` steps from one bar to the next.
#pragma once

#include "indicators/movement.h"
#include "indicators/windows/window_sum.h"
#include "runtime/operator.h"

namespace torvex {

struct Mfi {
    using Step = double(Candle);
    static constexpr Range spans{0, 100};
    static constexpr bool keeps_value = true, reads_volume = true;
    MaybeReal previous_typical;
    WindowSum positive, negative;  // the flows of rising bars, and of falling ones

    explicit Mfi(std::size_t period) : positive(period), negative(period) {}

    MaybeReal push(const Candle& bar) {
        const double typical = bar.typical();
        const auto before = std::exchange(previous_typical, typical);
        if (!before) return {};
        // Where one of the prices is not finite the flow is unknown: this makes it NaN, and both products
        // below.
        const double move = typical - *before, flow = bar.volume * typical + 0.0 * move;
        // The same three prices may add up to another sum in another order.
        const double least = kPriceRounding * std::fabs(typical);
        negative.update(value_if(move < -least, 1.0) * flow);
        if (!positive.update(value_if(move > least, 1.0) * flow)) return {};

        const double in = positive.sum(), out = negative.sum();
        if (!std::isfinite(in + out)) return std::numeric_limits<double>::quiet_NaN();
        if (out == 0.0) return 100.0;
        return std::clamp(in / (in + out) * 100.0, 0.0, 100.0);  // negative volumes could lead outside
    }
    Readiness readiness(Readiness source) const { return source.then(positive.period()); }
    static constexpr auto fields() {
        return std::tuple{state("prev_typical", &Mfi::previous_typical), state("positive", &Mfi::positive),
                          state("negative", &Mfi::negative)};
    }
};

}  // namespace torvex
