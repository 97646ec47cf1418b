// The strategies that documents describe, a row for each: the fields that an author writes, and what builds the
// strategy from them.
#pragma once

#include "backtest/strategy.h"
#include "spec/document/kind.h"
#include "spec/language/builder.h"

namespace torvex {

using BuiltStrategy = Result<std::unique_ptr<Strategy>>;

struct StrategyRow {
    RecordRow fields;
    // For an account that opens with `equity`. The context is this strategy's own, but for root and book.
    BuiltStrategy (*build)(const Record& document, BuildContext context, double equity);
};

extern const StrategyRow kSingleRow;
std::span<const StrategyRow> preset_rows();  // each by the name that authors write

// Refuses a kind that has no row yet.
Result<const StrategyRow*> row_of(DocumentKind kind);

// Builds what Reader::strategy has read. Every call gives a strategy of its own, and many threads may build
// from one document at once.
BuiltStrategy build_strategy(const Record& document, BuildContext context, double equity);

// The series that a document trades.
std::vector<Json> roots_of(const Record& document);

}  // namespace torvex
