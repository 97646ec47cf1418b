// A market whose bars come in another order. Each series, that is each stream of each symbol, keeps its returns and
// the shapes of its bars, and makes a new path of prices of them, which begins where the old one did. Columns and
// volumes come with their bars; the times stay as they were.
#pragma once

#include "backtest/drive.h"

namespace torvex {

// What all orders of the same bars have in common. The bars are lent.
class ReorderedMarket {
public:
    explicit ReorderedMarket(std::span<const Snapshot> bars);

private:
    friend class ReorderedBars;

    struct Series {
        Selector tags;
        double first_close;
    };
    // How an entry continues its series.
    struct Step {
        std::size_t series;
        double growth;  // from the last close; 1 for the first
    };

    std::span<const Snapshot> bars_;
    std::vector<Series> series_;
    std::vector<Step> steps_;              // of every entry of every bar
    std::vector<std::size_t> first_step_;  // of each bar
};

// The bars in one order, made some at a time: no order holds a copy of the market. The market and the order are lent.
class ReorderedBars final : public BarSource {
public:
    ReorderedBars(const ReorderedMarket& market, std::span<const std::uint64_t> order);

    BarsAhead next() override;
    std::size_t size() const override { return order_.size(); }

private:
    void make(Snapshot& bar);  // the next
    Atom moved(const Atom& atom, const ReorderedMarket::Step& step, std::optional<Timestamp> time);

    const ReorderedMarket& market_;
    std::span<const std::uint64_t> order_;
    std::vector<Selector> tags_;  // of each series
    std::vector<double> closes_;  // the last of each series, on the new path
    std::size_t bar_ = 0;         // how many have been made
    std::vector<Snapshot> made_;  // those that are known, each in the place of an earlier one
    SnapshotSource known_{{}};
};

}  // namespace torvex
