// How much of a universe ever shares a bar. Bars are grouped by their exact times, so series from sources whose bars
// open at other times can fall apart into snapshots of a few symbols each, while every series by itself looks right.
#pragma once

#include <set>

#include "snapshot/series.h"

namespace torvex {

struct Overlap {
    std::size_t total = 0;            // symbols in all
    std::set<Symbol> widest{};        // those of the first bar with the most of them
    std::optional<std::size_t> at{};  // that bar
    std::set<Symbol> isolated{};      // which never share a bar with another
    std::size_t bars = 0;             // with a symbol
    std::size_t singletons = 0;       // with one symbol alone

    bool is_fragmented() const { return total >= 2 && widest.size() < total; }
};

Overlap overlap_of(std::span<const Snapshot> bars);

// Two symbols of some series that trade by turns all the time, and never on the same bar.
std::optional<std::pair<Symbol, Symbol>> parted_in(std::span<const Snapshot> bars, const SeriesSet& series);

}  // namespace torvex
