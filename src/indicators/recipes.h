// Indicators that are made of others over several sources. The sources are chains, or whatever else has an
// over(): so have the handles of Python.
#pragma once

#include "indicators/bands.h"
#include "indicators/makers.h"

namespace torvex {

// A series held between a lower and an upper bound. Where the bounds cross, the upper one holds.
template <class Reals>
auto clamp(Reals source, std::type_identity_t<Reals> lower, std::type_identity_t<Reals> upper) {
    return over(make::min(), over(make::max(), std::move(source), std::move(lower)), std::move(upper));
}

template <class Reals, class Bars>
auto keltner(Reals source, Bars bars, std::uint64_t ema_period, std::uint64_t atr_period, double multiplier) {
    return over(make_operator(Keltner{multiplier}), over(make::ema(ema_period), std::move(source)),
                over(make::atr(atr_period), std::move(bars)));
}

template <class Reals>
auto donchian(Reals high, Reals low, std::uint64_t period) {
    return over(make_operator(Donchian{}), over(make::rolling_max(period), std::move(high)),
                over(make::rolling_min(period), std::move(low)));
}

}  // namespace torvex
