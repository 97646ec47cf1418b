// What the strategy of a run is built from: a document, or rules that were put together in Python.
#pragma once

#include <functional>
#include <set>

#include "spec/strategies/strategy_document.h"

namespace torvex {

// It lends what it was made of.
struct Blueprint {
    using Build = std::function<Result<std::unique_ptr<Strategy>>(const ColumnsPtr& columns, double equity)>;

    std::string_view word;  // for messages: "document"
    DocumentKind kind;
    std::set<std::string> trades;  // the symbols that the bars of a run have to carry
    Build build;
    bool needs_money = true;  // else an account with nothing left is no fault, but ruined on its first bar
};

Blueprint blueprint_of(const StrategyDocument& document);

}  // namespace torvex
