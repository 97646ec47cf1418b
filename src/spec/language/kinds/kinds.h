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
    BuiltStrategy (*build)(const Record& document, BuildContext context);
    Status (*check)(const Record& document) = nullptr;  // of fields that have to suit each other
};

extern const StrategyRow kSingleRow, kPairsRow, kBasketRow, kMultiRow;
std::span<const StrategyRow> preset_rows();  // each by the name that authors write

// Refuses a kind that has no row yet.
Result<const StrategyRow*> row_of(DocumentKind kind);

// Builds what Reader::strategy has read, around a context of its own but for the root. Its book opens with what
// the strategy has to trade with. Many threads may build from one document at once.
BuiltStrategy build_strategy(const Record& document, BuildContext context);

// The series that a document trades.
std::vector<Json> roots_of(const Record& document);

// The symbols that the bars of a run have to carry: those of the roots, and of a universe that wants all of its own.
std::set<std::string> traded_symbols(const Record& document);

}  // namespace torvex
