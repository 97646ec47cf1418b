#include "python/src/strategies/frame_bars.h"

namespace torvex::python {

FrameBars::FrameBars(Symbol symbol, PyObject* frame)
    : columns_(frame, true), tags_{std::move(symbol), {}}, made_(kSlice) {
    made_[0].assign(tags_, Atom{Candle{}, {}, {}});
}

BarsAhead FrameBars::next() {
    const BarsAhead bars = slice_.next();
    if (!bars.empty() || rows_made_ == size()) return bars;
    const Bars rows = columns_.slice(rows_made_, std::min(kSlice, size() - rows_made_));
    for (std::size_t i = 0; i < rows.size(); ++i) made_[i].assign(tags_, Atom{rows[i], {}, {}});
    rows_made_ += rows.size();
    slice_.restart(std::span(made_).first(rows.size()));
    return slice_.next();
}

}  // namespace torvex::python
