// The Python classes that describe strategies. They are plain values: each method of Python gives a changed
// copy, and each run a new strategy out of copies of the rules.
#pragma once

#include "portfolio/rebalancing.h"
#include "python/src/strategies/factories.h"
#include "python/src/strategies/fate.h"
#include "python/src/strategies/resumable_run.h"
#include "python/src/strategies/run.h"
#include "python/src/toolkit/classes.h"
#include "spec/language/kinds/kinds.h"
#include "strategies/basket.h"
#include "strategies/multi_asset.h"
#include "strategies/pairs.h"
#include "strategies/single_asset.h"

namespace torvex::python {

// Each builds its strategy for an account that opens with this equity, and refuses one that opens with nothing. It tells
// the kind that a document of it has, and the symbols that the bars of a run have to carry; a universe stops the run by
// itself on a bar that lacks one of its own.
//
// Their rules begin as `TradeRules()`, not as `{}`: GCC 12 would destroy those twice where there is no memory for what
// comes after them.

// A `Strategy`. A preset runs on any account.
struct SingleAssetBuilder {
    Symbol symbol;
    SingleAssetRules rules = SingleAssetRules();
    bool is_preset = false;
    std::string fed_until{};  // the last date that a signal of its rules was fed before
    Fate fate{};

    static constexpr auto kind = DocumentKind::single;
    std::unique_ptr<Strategy> build(double equity) const;
    std::set<std::string> trades() const { return {symbol.str()}; }
};

struct PairsBuilder {
    Symbol left, right;
    TradeRules rules = TradeRules();
    Signal rebalance = constant_signal(false);
    Fate fate{};

    static constexpr auto kind = DocumentKind::pairs;
    std::unique_ptr<Strategy> build(double equity) const;
    std::set<std::string> trades() const { return {left.str(), right.str()}; }
};

struct MultiAssetBuilder {
    Ref enter_long{}, exit_long{}, enter_short{}, exit_short{}, sizing{};  // factories, or null
    Universe universe = Universe::floating();
    Signal rebalance = constant_signal(false);
    Fate fate{};

    static constexpr auto kind = DocumentKind::multi;
    std::unique_ptr<Strategy> build(double equity) const;
    std::set<std::string> trades() const { return {}; }
};

// Its rules are made by the two factories, which may be null.
struct BasketBuilder : Basket::Setup {
    Ref score{}, size{};
    Fate fate{};

    static constexpr auto kind = DocumentKind::basket;
    std::unique_ptr<Strategy> build(double equity) const;
    std::set<std::string> trades() const { return {}; }
};

struct PortfolioBuilder {
    std::vector<std::string> names{};
    Ref children{};                                // a list with a strategy's object for each name, or null
    std::optional<std::vector<double>> weights{};  // none: all have the same
    Signal rebalance = constant_signal(false);
    ScaleDown scale_down = proportional;
    Fate fate{};

    static constexpr auto kind = DocumentKind::portfolio;
    std::unique_ptr<Strategy> build(double equity) const;
    std::set<std::string> trades() const;
};

// For the runs of a builder that go on from part to part.
template <class Builder>
Resumable resumable(const Builder& builder) {
    const auto build = [&](const ColumnsPtr&, double equity) -> Result<std::unique_ptr<Strategy>> {
        if (const auto book = torvex::book_over(equity); !book) return std::unexpected(book.error());
        const LockHeld lock;
        return builder.build(equity)->clone();
    };
    return {{.word = "strategy", .kind = Builder::kind, .trades = builder.trades(), .build = build}};
}

template <>
const ClassRow& class_row<SingleAssetBuilder>();
template <>
const ClassRow& class_row<PairsBuilder>();
template <>
const ClassRow& class_row<MultiAssetBuilder>();
template <>
const ClassRow& class_row<BasketBuilder>();
template <>
const ClassRow& class_row<PortfolioBuilder>();
template <>
const ClassRow& class_row<Selection>();

// Functions of the module that make strategies and what belongs to them.
Functions selection_functions();
Functions preset_functions();
Functions trailing_functions();

// The book of a strategy that has this much to trade with.
Joint<Book> book_over(double equity);

}  // namespace torvex::python
