// Builds the expressions of a document into chains over snapshots.
#pragma once

#include "runtime/known_values.h"
#include "snapshot/series_columns.h"
#include "spec/document/placeholders.h"
#include "spec/language/node.h"
#include "strategies/book.h"
#include "strategies/position.h"

namespace torvex {

class ShadowRun;

// What expressions are built against, beside the bars that they will be fed.
struct BuildContext {
    ColumnsPtr columns = std::make_shared<const SeriesColumns>();
    Json root = {};  // the document's series; null for the only one with a price

    // What a document trades that has no root; and its kind, "pairs", where nothing else takes the place of one.
    SeriesSet traded = {};
    std::string_view ambiguous_kind = {};

    // The symbol that a template is built for, which is then the root; and what its slots are given.
    std::optional<Symbol> symbol = {};
    Params slots = {};

    // Of the strategy that the expressions belong to; and of the portfolio, where they are its weights. The levels
    // of a pair have no position: they are no prices.
    std::optional<Joint<Position>> position = Joint<Position>();
    Joint<Book> book = Joint<Book>();
    std::optional<Joint<Book>> portfolio_book = {};

    // Of the bars that the expressions will be fed, if others are fed them, too.
    KnownAhead known = {};

    // For a check, which goes on where what stands in for a placeholder may be at fault, and is told so.
    bool* refused_a_stand_in = nullptr;

    // Over bars that an expression builds from others. Each is a candle alone: it has no symbol, time or column.
    bool reads_built_bars = false;

    // How many expressions are built around this, as long as that goes on.
    std::weak_ptr<std::size_t> count = {};
};

// An anchor or a root that is read anew by each leaf can make a few lines into millions of expressions.
inline constexpr std::size_t kMostExpressions = 100'000;

// The count that a context is part of, or a new one for as long as the caller holds it.
std::shared_ptr<std::size_t> joined_count(BuildContext& context);

class Builder {
public:
    explicit Builder(BuildContext context) : context_(std::move(context)), count_(joined_count(context_)) {}

    // Whatever a document can cause is refused, with the tags that lead to its place: "!ema > !gt > expected a
    // Real expression, got Bool".
    Result<AnyChain> expression(const Node& node);

    // The same for one that must give a type.
    template <class Out>
    Result<Chain<Snapshot, Out>> typed(const Node& node);

    // A template with its slots filled.
    Result<NodePtr> filled(const Json& tree) const;
    // One over bars that are built from others.
    Result<AnyChain> over_built_bars(const Node& node) const;

    // The series that a node reads: the one that it names, or else the document's own.
    Result<Chain<Snapshot, Atom>> series(const NodePtr& source);
    Result<Chain<Snapshot, Atom>> picked(const std::string* symbol, const std::string* freq,
                                         const std::string* stream);

    // What tells the time: the series that a node names, or else whichever has one, because all of a bar share it.
    Result<Chain<Snapshot, Atom>> clock(const NodePtr& source);

    // The book that a node reads: the one that it names, or else the strategy's.
    Result<Joint<Book>> book(const NodePtr& source) const;

    Result<Joint<Position>> position() const;

    // A strategy within an expression, on an account of its own.
    Result<ShadowRun> shadow_run(const Record& strategy) const;

    const BuildContext& context() const { return context_; }
    void read_position(std::optional<Joint<Position>> position) { context_.position = std::move(position); }

private:
    Result<AnyChain> new_expression(const Node& node);

    BuildContext context_;
    std::shared_ptr<std::size_t> count_;
};

}  // namespace torvex
