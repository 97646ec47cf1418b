// What a caller may not have meant by his bars. None of it keeps them from being fed: it gives a plausible number, and a
// wrong one. So he is told where a feed or a run begins. Sound bars raise no doubt.
#pragma once

#include "snapshot/series.h"

namespace torvex {

using Doubts = std::vector<std::string>;  // each a sentence to the caller

// Times that are given in another unit than milliseconds are not, all of them.
bool is_likely(Timestamp time);

// Looks at the times of all bars once, in the order in which they will be fed, and tells the first of each fault.
Doubts doubts_about(std::span<const Snapshot> bars);

// Whether a time comes again on the night when clocks go back: local times have an hour twice then, and are sound.
bool is_hour_again(Timestamp last, Timestamp now);

// The first bar that has prices, but lacks one, and what is to be told of it.
struct Gap {
    std::size_t row;
    std::string doubt;
};
// In all series, or in those that are read.
std::optional<Gap> find_gap(std::span<const Snapshot> bars, const SeriesSet* read = nullptr);

// The price that a candle lacks while it has others, or null. Without any price it counts as no bar, and is sound.
const char* find_gap(const Candle& candle);
inline const char* gap_in(const Candle& candle) {
    const bool may_have_one = std::isnan(candle.open + candle.high + candle.low + candle.close);
    return may_have_one ? find_gap(candle) : nullptr;
}
// What is told of it. The place is "row 7".
std::string doubt_about_gap(std::string_view price, std::string_view place);

// A bar that opens outside of itself has no open for a run. Tells of the first.
std::optional<std::string> doubt_about_opens(std::span<const Snapshot> bars);
std::string doubt_about_open(const Candle& candle, std::string_view place);

// Adjusted closes lie outside of their bars beside raw prices: not on one, but on many. A symbol is named where it has one.
Doubts doubts_about_closes(std::size_t outside, std::size_t bars, std::string_view symbol = {});
Doubts doubts_about_closes(std::span<const Snapshot> bars);

}  // namespace torvex
