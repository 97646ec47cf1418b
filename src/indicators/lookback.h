// A value against the one `period` bars earlier. Bars without a value take their place in the line, so that the
// distance is always counted in bars.
#pragma once

#include "indicators/windows/ring.h"
#include "runtime/operator.h"

namespace torvex {

template <MaybeReal compared(double now, double before)>
struct Lookback {
    using Step = double(double);
    std::uint64_t period;
    Ring<MaybeReal> buffer;

    explicit Lookback(std::uint64_t period)
        : period((ensure(period > 0, "lookback period must be greater than zero"), period)), buffer(period) {}

    MaybeReal push(MaybeReal now) {
        if (!buffer.is_full()) [[unlikely]]
            return buffer.push(now), MaybeReal();
        const MaybeReal before = buffer.replace_oldest(now);
        return now && before ? compared(*now, *before) : MaybeReal();
    }
    Readiness readiness(Readiness source) const { return source.then(period); }
    static constexpr auto fields() {
        return std::tuple{parameter("period", &Lookback::period), state("buffer", &Lookback::buffer)};
    }
};

namespace lookback {

inline MaybeReal earlier(double, double before) { return before; }
inline MaybeReal difference(double now, double before) { return now - before; }
inline MaybeReal ratio(double now, double before) {
    return before == 0.0 ? MaybeReal() : MaybeReal(now / before);
}
inline MaybeReal percent(double now, double before) {
    return before == 0.0 ? MaybeReal() : MaybeReal((now - before) * 100.0 / before);
}

}  // namespace lookback

using Lag = Lookback<lookback::earlier>;
using Diff = Lookback<lookback::difference>;
using Ratio = Lookback<lookback::ratio>;
using Roc = Lookback<lookback::percent>;

}  // namespace torvex
