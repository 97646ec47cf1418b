// The Python classes that describe strategies. They are plain values: each method of Python gives a changed copy, and each
// run a new strategy out of copies of the rules.
#pragma once

#include "python/src/strategies/rooting.h"
#include "strategies/single_asset.h"

namespace torvex::python {

// A `Strategy`.
struct SingleAssetBuilder {
    Symbol symbol;
    SingleAssetRules rules{};
    bool is_preset = false;

    std::unique_ptr<Strategy> build(double equity) const;
};
template <>
const ClassRow& class_row<SingleAssetBuilder>();

// The book of a strategy that has this much to trade with; refused where that is nothing.
Joint<Book> book_over(double equity);

}  // namespace torvex::python
