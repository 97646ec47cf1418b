// The one loop that runs a strategy over bars, on any account.
#pragma once

#include <atomic>
#include <map>

#include "backtest/strategy.h"
#include "snapshot/cadences.h"
#include "snapshot/symbol_bars.h"

namespace torvex {

// The bars of a run, one at a time.
class BarSource {
public:
    virtual ~BarSource() = default;

    // The next bar, and what is known behind it, which the next calls will give. Empty after the last. They may be read
    // until one is given that was not among them.
    virtual BarsAhead next() = 0;

    // Passes some of those by that were known behind the last, and gives the next.
    virtual BarsAhead next_after(std::size_t passed) {
        for (; passed > 0; --passed) {
            if (next().empty()) return {};
        }
        return next();
    }

    // How many bars there are at most.
    virtual std::size_t size() const = 0;
};

class SnapshotSource final : public BarSource {
public:
    // Somebody may have looked ahead to the first of them already.
    explicit SnapshotSource(std::span<const Snapshot> snapshots, BarsAhead first = {})
        : left_(snapshots), ahead_(first) {}
    SnapshotSource(const SnapshotSource&) = delete;

    // Begins with others.
    void restart(std::span<const Snapshot> snapshots) { left_ = snapshots, ahead_ = {}; }

    BarsAhead next() override { return next_after(0); }
    BarsAhead next_after(std::size_t passed) override {
        left_ = left_.subspan(passed);
        ahead_ = ahead_.from(passed);
        if (left_.empty()) return {};
        if (ahead_.empty()) look_ahead();
        left_ = left_.subspan(1);
        return std::exchange(ahead_, ahead_.next());
    }
    std::size_t size() const override { return left_.size(); }

private:
    void look_ahead() {
        ahead_ = BarsAhead::first_of(left_, kSlice).with(candles_);
        candles_.lay_out(ahead_, kSlice);
    }

    std::span<const Snapshot> left_;
    BarsAhead ahead_;
    CandleRows candles_;
};

// What a run is asked for at its end, beside what its strategy does.
struct Closeout {
    bool flattens = false;    // all that the run holds is closed
    bool rebalances = false;  // the strategy resizes what it holds on the last bar
    std::map<Symbol, double>
        targets{};  // signed units that the run ends with, whatever a rebalance makes of it

    bool is_none() const { return !flattens && !rebalances && targets.empty(); }
    bool settles(const Symbol& symbol) const { return flattens || targets.contains(symbol); }
};

struct DriveOptions {
    bool trades = true;  // else the strategy takes the bars in and submits nothing, and no account is ruined
    Closeout closeout{};
    // Told of the strategy when it has taken the first bar in, and so has rules for the symbols there, and has not
    // traded yet.
    std::function<void(const Strategy&)> on_start{};
    std::function<void(const Strategy&)> on_end{};  // once the last bar is over
    const std::atomic<bool>* stop = nullptr;        // asked on every bar; a run that is stopped throws Stopped
    Cadences* cadences = nullptr;                   // that earlier parts have had, for a run that goes on
};

// Feeds the bar of each symbol to an account. The strategy is told of the fills, which it also gives.
std::vector<Fill> feed(Strategy& strategy, Wallet& account, const BarsAhead& ahead, SymbolBars& bars);

// An order that is submitted on one bar fills on the next at the earliest. An account that ends a bar with
// nothing left is ruined: what is held is closed, and the strategy trades no more.
//
// A closeout fills at once, at the last prices, and belongs to the last bar. A rebalance only does so where there
// are no bars; the strategy has to be ready for it then.
RunReport drive(Strategy& strategy, BarSource& bars, Wallet& account, const DriveOptions& options = {});

}  // namespace torvex
