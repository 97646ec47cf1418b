// The rows of a frame as the bars of one symbol. They are made as the run goes on, all in one snapshot.
#pragma once

#include "backtest/drive.h"
#include "evaluation/market.h"
#include "python/src/feed/input.h"

namespace torvex::python {

class FrameBars final : public BarSource {
public:
    FrameBars(Symbol symbol, PyObject* frame);

    const Snapshot* next() override;
    std::size_t size() const override { return columns_.size(); }
    CandleColumns& rows() { return columns_; }

    // The market of the current bar: but for its prices all are alike.
    Market market() const { return Market({&bar_, 1}); }

private:
    CandleColumns columns_;
    std::optional<Bars> slice_;
    std::size_t row_ = 0;
    Selector tags_;
    Snapshot bar_;
};

}  // namespace torvex::python
