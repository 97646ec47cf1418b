// The rows of a frame as the bars of one symbol. They are made as the run goes on, a slice at a time.
#pragma once

#include "backtest/drive.h"
#include "evaluation/market.h"
#include "evaluation/outcome_doubts.h"
#include "python/src/feed/input.h"

namespace torvex::python {

class FrameBars final : public BarSource {
public:
    FrameBars(Symbol symbol, PyObject* frame);

    BarsAhead next() override;
    std::size_t size() const override { return columns_.size(); }

    Closes closes() const { return columns_.closes(); }
    const RowDates& dates() const { return columns_.dates(); }

    // The market of one bar: but for their prices all are alike.
    Market market() const { return Market(std::span(made_).first(1)); }

private:
    CandleColumns columns_;
    std::size_t rows_made_ = 0;
    Selector tags_;
    std::vector<Snapshot> made_;  // each slice in the place of the last
    SnapshotSource slice_{{}};
};

}  // namespace torvex::python
