#include "python/src/strategies/frame_bars.h"

namespace torvex::python {

FrameBars::FrameBars(Symbol symbol, PyObject* frame) : columns_(frame), tags_{std::move(symbol), {}} {
    bar_.assign(tags_, Atom{Candle{}, {}, {}});
}

const Snapshot* FrameBars::next() {
    if (row_ == size()) return nullptr;
    const std::size_t at = row_++ % kSlice;
    if (at == 0) slice_ = columns_.slice(row_ - 1, std::min(kSlice, size() - (row_ - 1)));
    bar_.assign(tags_, Atom{(*slice_)[at], {}, {}});
    return &bar_;
}

}  // namespace torvex::python
