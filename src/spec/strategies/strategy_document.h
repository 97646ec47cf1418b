// A strategy as a document describes it. It never changes and holds nothing of Python, so many threads may
// build strategies from one at once.
#pragma once

#include "backtest/strategy.h"
#include "runtime/known_values.h"
#include "snapshot/series_columns.h"
#include "spec/document/kind.h"
#include "spec/document/picks.h"
#include "spec/document/placeholders.h"
#include "spec/document/root.h"
#include "spec/language/node.h"

namespace torvex {

class StrategyDocument {
public:
    // Reads a loaded document with these values for its placeholders.
    static Result<StrategyDocument> read(const Json& loaded, DocumentKind kind, const Params& params);

    DocumentKind kind() const { return kind_; }
    const Json& meta() const { return fields_->scalar("meta"); }  // the author's own notes

    // The symbols that the document trades, and those that its expressions name beside them.
    std::set<std::string> trades() const;
    std::set<std::string> reads() const { return picked_symbols(document_); }

    // Both, with their cadences.
    std::vector<NamedSeries> series() const { return named_series(document_); }

    // A new strategy for an account that opens with `equity`, over bars with these overlay columns, and perhaps with
    // what is known of them already.
    Result<std::unique_ptr<Strategy>> build(const ColumnsPtr& columns, double equity,
                                            const KnownAhead& known = {}) const;

private:
    StrategyDocument(DocumentKind kind, RecordPtr fields, Json document)
        : kind_(kind), fields_(std::move(fields)), document_(std::move(document)) {}

    DocumentKind kind_;
    RecordPtr fields_;
    Json document_;  // with its parameters and roots
};

}  // namespace torvex
