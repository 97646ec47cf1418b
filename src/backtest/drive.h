// The one loop that runs a strategy over bars, on any account.
#pragma once

#include "backtest/strategy.h"
#include "snapshot/symbol_bars.h"

namespace torvex {

// The bars of a run, one at a time.
class BarSource {
public:
    virtual ~BarSource() = default;

    // The next bar, which may be read until another is asked for; null after the last.
    virtual const Snapshot* next() = 0;

    // How many bars there are at most.
    virtual std::size_t size() const = 0;
};

class SnapshotSource final : public BarSource {
public:
    explicit SnapshotSource(std::span<const Snapshot> snapshots) : left_(snapshots) {}

    const Snapshot* next() override {
        if (left_.empty()) return nullptr;
        const Snapshot* bar = &left_.front();
        left_ = left_.subspan(1);
        return bar;
    }
    std::size_t size() const override { return left_.size(); }

private:
    std::span<const Snapshot> left_;
};

// Feeds the bar of each symbol to an account, and gives its fills.
std::vector<Fill> advance(Wallet& account, const Snapshot& bar, SymbolBars& bars);

// An order that is submitted on one bar fills on the next at the earliest. An account that ends a bar with
// nothing left is ruined: what is held is closed, and the strategy trades no more.
RunReport drive(Strategy& strategy, BarSource& bars, Wallet& account);

}  // namespace torvex
