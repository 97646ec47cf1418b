// What documents tell before any of them has run.
#pragma once

#include "evaluation/bar_doubts.h"
#include "sweep/trials.h"

namespace torvex {

// How many bars points of a grid let pass after their rules have values, until the start of these no longer shows.
struct Waiting {
    std::uint64_t shortest = std::numeric_limits<std::uint64_t>::max(), longest = 0;
};

// Builds a strategy of every value that the grid has, so that one which no document can take is refused before hours
// of runs, and tells how long these wait on the first member.
SearchResult<Waiting> check_values(const Trials& trials, const std::atomic<bool>& stop);

// What the caller may not have meant by the point of which most is to be told, before any has run.
SearchResult<Doubts> doubts_about(const Trials& trials, const std::atomic<bool>& stop);

// The bars that the slowest strategy of the grid takes to get ready.
SearchResult<std::uint64_t> readiness_of(const Trials& trials, const std::atomic<bool>& stop);

}  // namespace torvex
