// The series that a document names, wherever in it: `!pick {symbol: ETH, freq: 1h}`, or the root of a strategy.
#pragma once

#include <span>

#include "base/json.h"
#include "snapshot/snapshot.h"

namespace torvex {

struct NamedSeries {
    Selector selector;
    std::string written;  // as a !pick
};
std::vector<NamedSeries> named_series(const Json& document);

// Refuses a series that no bar carries: what reads it would never have a value, and nobody would say so. Bars
// without a stream fit every cadence. The reader is a "document".
Status expect_series(std::string_view reader, std::vector<NamedSeries> named, std::span<const Snapshot> bars);

}  // namespace torvex
