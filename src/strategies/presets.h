// Ready-made strategies of one symbol. They read no other symbol's bars, put the whole account into a position,
// and their books open at 1. A period of 0 is refused.
#pragma once

#include "indicators/series_of.h"
#include "runtime/known_values.h"
#include "strategies/single_asset.h"

namespace torvex {

// What a preset trades, and the series of it that its signals read.
struct TradedSeries {
    TradedSeries(Symbol symbol) : symbol(symbol), bars(series_of(symbol)) {}
    TradedSeries(Symbol symbol, Chain<Snapshot, Atom> bars) : symbol(symbol), bars(std::move(bars)) {}

    Symbol symbol;
    Chain<Snapshot, Atom> bars;
    // What the runs of a search know of the series already, and by what name.
    KnownAhead known{};
    std::string name{};
};

SingleAsset buy_and_hold(const TradedSeries& series);

// Long from where the fast average of the closes rises above the slow one, short from where it falls below.
Result<SingleAsset> ma_crossover(const TradedSeries& series, std::uint64_t fast, std::uint64_t slow);

// Long from where the RSI falls below one level until it rises above the other.
Result<SingleAsset> rsi_reversal(const TradedSeries& series, std::uint64_t period, double oversold,
                                 double exit_level);

// Long above a channel and short below it: the extremes of the bars before, or bands around an average.
Result<SingleAsset> donchian_breakout(const TradedSeries& series, std::uint64_t period);
Result<SingleAsset> keltner_breakout(const TradedSeries& series, std::uint64_t ema_period,
                                     std::uint64_t atr_period, double multiplier);

}  // namespace torvex
