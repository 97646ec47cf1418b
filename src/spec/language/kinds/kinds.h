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

std::span<const StrategyRow* const> strategy_rows();  // in the order of DocumentKind
extern const StrategyRow kSingleRow, kPairsRow, kBasketRow, kMultiRow, kPortfolioRow;
std::span<const StrategyRow> preset_rows();  // each by the name that authors write

const StrategyRow& row_of(DocumentKind kind);

// Refuses a document in which nothing is written, unless it is one of a single symbol: that may leave all to its caller.
Status expect_some(const Json& loaded, DocumentKind kind);

// The book of a strategy that has this much to trade with, which has to be something.
Result<Joint<Book>> book_over(double equity);

// Builds what Reader::strategy has read, around a context of its own but for the root. Many threads may build
// from one document at once.
BuiltStrategy build_strategy(const Record& document, BuildContext context);

// The series that a document trades.
std::vector<Json> roots_of(const Record& document);

// The symbols that the bars of a run have to carry: those of the roots, and of a universe that wants all of its own.
std::set<std::string> traded_symbols(const Record& document);

}  // namespace torvex
