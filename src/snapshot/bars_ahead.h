// The bars that a run comes to: the current one first, and behind it those that follow, as far as they are known already.
// All carry the same series. So what reads nothing but bars can be computed for many of them at once.
#pragma once

#include "snapshot/candle_rows.h"

namespace torvex {

class BarsAhead : public std::span<const Snapshot> {
public:
    BarsAhead() = default;  // after the last
    BarsAhead(const Snapshot& bar) : span(&bar, 1) {}

    // Of some bars the first, with those behind it that carry the same: `most` at most.
    static BarsAhead first_of(std::span<const Snapshot> bars, std::size_t most);

    // The same bars, whose candles were laid out there.
    BarsAhead with(const CandleRows& candles) const { return BarsAhead(*this, &candles); }

    // The candles of a symbol on them. Empty if it has none, and where nobody has laid them out.
    std::span<const Candle> candles_of(const Symbol& symbol) const {
        return candles_ ? candles_->of(symbol, *this) : std::span<const Candle>();
    }

    const Snapshot& now() const { return front(); }
    BarsAhead next() const { return from(1); }
    BarsAhead from(std::size_t place) const { return BarsAhead(subspan(place), candles_); }
    BarsAhead first(std::size_t count) const { return BarsAhead(span::first(count), candles_); }

private:
    BarsAhead(std::span<const Snapshot> bars, const CandleRows* candles) : span(bars), candles_(candles) {}

    const CandleRows* candles_ = nullptr;
};

}  // namespace torvex
