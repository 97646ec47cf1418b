// The run of a strategy that is only watched, bar by bar, on a paper account of its own that trades for free.
#pragma once

#include "backtest/strategy.h"
#include "snapshot/cadences.h"
#include "snapshot/symbol_bars.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

class ShadowRun {
public:
    // What the account opens with, and the strategy's book should.
    static constexpr double opening_equity = 1000.0;

    // Bars without a symbol are taken for those of `symbol`. The run shares nothing with the given strategy.
    ShadowRun(const Strategy& strategy, Symbol symbol);
    ShadowRun(const ShadowRun& other);
    ShadowRun(ShadowRun&&) = default;
    ShadowRun& operator=(ShadowRun&&) = default;

    bool take(const Snapshot& bar);                      // whether it counts for the strategy's rules
    double equity() const { return equity_; }            // on the last bar that did
    double last_return() const { return last_return_; }  // of that bar

    Shape shape() const { return strategy_->shape(); }

    void clear();
    Json save() const;
    Status load(const Json& saved);  // what is not written stays as it is

private:
    const Snapshot& own(const Snapshot& bar);

    std::unique_ptr<Strategy> strategy_;
    SeriesSet series_;
    Symbol symbol_;
    PaperWallet account_{opening_equity};
    Snapshot own_;  // kept from bar to bar, as the next
    SymbolBars symbol_bars_;
    Cadences cadences_;
    double equity_ = opening_equity, last_return_ = 0.0;
};

}  // namespace torvex
