// The bars that a run comes to: the current one first, and behind it those that follow, as far as they are known already.
// All carry the same series. So what reads nothing but bars can be computed for many of them at once.
#pragma once

#include "snapshot/candle_rows.h"

namespace torvex {

class Cadences;
class SeriesSet;

class BarsAhead : public std::span<const Snapshot> {
public:
    BarsAhead() = default;  // after the last
    BarsAhead(const Snapshot& bar) : span(&bar, 1) {}

    // Of some bars the first, with those behind it that carry the same: `most` at most.
    static BarsAhead first_of(std::span<const Snapshot> bars, std::size_t most);

    // The same bars, whose candles were laid out there.
    BarsAhead with(const CandleRows& candles) const { return BarsAhead(*this, &candles, cadences_); }
    // The same on an account whose orders wait for bars, with the cadences of its symbols.
    BarsAhead with(const Cadences& cadences) const { return BarsAhead(*this, candles_, &cadences); }

    // The candles of a symbol on them. Empty if it has none, and where nobody has laid them out.
    std::span<const Candle> candles_of(const Symbol& symbol) const {
        return candles_ ? candles_->of(symbol, *this) : std::span<const Candle>();
    }

    // Whether the next bar of a symbol, which the current ones lack, has opened already: those that are read of them are
    // shorter. What is ordered now can't trade at its open.
    bool has_opened(const Symbol& symbol, const SeriesSet& read) const;

    const Snapshot& now() const { return front(); }
    BarsAhead next() const { return from(1); }
    BarsAhead from(std::size_t place) const { return BarsAhead(subspan(place), candles_, cadences_); }
    BarsAhead first(std::size_t count) const { return BarsAhead(span::first(count), candles_, cadences_); }

private:
    BarsAhead(std::span<const Snapshot> bars, const CandleRows* candles, const Cadences* cadences)
        : span(bars), candles_(candles), cadences_(cadences) {}

    const CandleRows* candles_ = nullptr;
    const Cadences* cadences_ = nullptr;
};

}  // namespace torvex
