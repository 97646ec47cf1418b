// The close of a bar outside a channel: the two signals that breakout strategies trade on.
#pragma once

#include "runtime/chain.h"
#include "snapshot/snapshot.h"

namespace torvex {

// Both signals read one channel, and so do their copies: all of them must be updated on every bar.
struct Breakout {
    Chain<Snapshot, bool> up, down;
};

// Against the highest high and the lowest low of the `period` bars before the current one.
Breakout donchian_breakout(const Chain<Snapshot, Atom>& source, std::size_t period);

// Against the bands of the current bar, `multiplier` average true ranges from an exponential average.
Breakout keltner_breakout(const Chain<Snapshot, Atom>& source, std::uint64_t ema_period,
                          std::uint64_t atr_period, double multiplier);

}  // namespace torvex
