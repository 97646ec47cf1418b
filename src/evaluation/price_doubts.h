// What a caller may not have meant by the prices of his bars: what is missing, what can't be, and what jumps. An indicator
// may read but some of them, and a run looks at all.
#pragma once

#include <cmath>

#include "evaluation/bar_doubts.h"
#include "snapshot/series.h"

namespace torvex {

// Looks at all prices once, and tells the first of each fault.
Doubts doubts_about_prices(std::span<const Snapshot> bars);

// The first bar that has prices, but lacks one, and what is to be told of it.
struct Gap {
    std::size_t row;
    std::string doubt;
};
std::optional<Gap> find_gap(std::span<const Snapshot> bars, const SeriesSet& read);

// The price that a candle lacks while it has others, or null. Without any price it counts as no bar, and is sound.
const char* find_gap(const Candle& candle);
inline const char* gap_in(const Candle& candle) {
    const bool may_have_one = std::isnan(candle.open + candle.high + candle.low + candle.close);
    return may_have_one ? find_gap(candle) : nullptr;
}
// What is told of it. The place is "row 7".
std::string doubt_about_gap(std::string_view price, std::string_view place);

// Of a bar that opens outside of itself, and so has no open for a run.
std::string doubt_about_open(const Candle& candle, std::string_view place);

// Adjusted closes lie outside of their bars beside raw prices: not on one, but on many. A symbol is named where it has one.
Doubts doubts_about_closes(std::size_t outside, std::size_t bars, std::string_view symbol = {});

// A market opens near its last close. Where bars close near the open before them, they come backwards, or the two are swapped.
// It takes the first bars of a series: a few hundred tell.
inline constexpr std::size_t kTellingBars = 500;
Doubts doubts_about_order(std::span<const Candle> bars);

// Whether a series that opens so after its last close may have been split. Nearly no bar does.
inline bool jumps(double close, double open) { return open < 0.55 * close || open > 1.8 * close; }

// What is told where prices have jumped by a whole number, or to a whole part, and stay there. It takes the last few bars
// before that, and the first few from then on.
inline constexpr std::size_t kAroundSplit = 5;
Doubts doubts_about_jump(std::span<const Candle> before, std::span<const Candle> after, std::string_view place);

}  // namespace torvex
