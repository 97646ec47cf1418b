// What a caller may not have meant by his bars. None of it keeps them from being fed: it gives a plausible number, and a
// wrong one. So he is told where a feed or a run begins. Sound bars raise no doubt.
#pragma once

#include "snapshot/snapshot.h"

namespace torvex {

using Doubts = std::vector<std::string>;  // each a sentence to the caller

// Such as "bar 7 of GOLD".
std::string place_of(std::size_t bar, const std::optional<Symbol>& symbol);

// Times that are given in another unit than milliseconds are not, all of them.
bool is_likely(Timestamp time);

// In milliseconds. A real holds the distance of any two times, however odd they are: pandas' missing one is -2^63.
inline double time_between(Timestamp first, Timestamp last) {
    return static_cast<double>(last.milliseconds) - static_cast<double>(first.milliseconds);
}

// Looks at the times of all bars once, in the order in which they will be fed, and tells the first of each fault.
Doubts doubts_about(std::span<const Snapshot> bars);

// Whether a time comes again on the night when clocks go back: local times have an hour twice then, and are sound.
bool is_hour_again(Timestamp last, Timestamp now);

}  // namespace torvex
