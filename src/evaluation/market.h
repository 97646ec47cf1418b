// Bars that many runs read, on many threads at once. They are lent, and have to outlive the market and its runs.
// What is found in them once is found here, so that no run looks for it again.
//
// A part of the bars is a market too: Market(bars.subspan(from, count)).
#pragma once

#include "runtime/known_values.h"
#include "snapshot/series_columns.h"

namespace torvex {

class Market {
public:
    struct Series {
        Symbol symbol;
        std::optional<StreamId> stream;  // of all the symbol's bars; nothing where they come from several
    };

    explicit Market(std::span<const Snapshot> bars);

    std::span<const Snapshot> bars() const { return bars_; }
    std::span<const Series> series() const { return series_; }  // in the order of the symbols' texts
    const ColumnsPtr& columns() const { return columns_; }

    // Where all bars carry the same, runs leave each other here what they have worked out. Else this is null.
    KnownValues* known() const { return known_.get(); }

private:
    void note(const Snapshot::Entry& entry);

    std::span<const Snapshot> bars_;
    std::vector<Series> series_;
    ColumnsPtr columns_;
    std::shared_ptr<KnownValues> known_;
};

}  // namespace torvex
