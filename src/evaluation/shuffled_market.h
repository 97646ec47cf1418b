// The bars of a market in another order, as if it had moved so. Each series goes on from bar to bar by the steps that
// its prices really took, at the times at which they took others.
#pragma once

#include "backtest/drive.h"
#include "evaluation/market.h"

namespace torvex {

class ShuffledMarket {
public:
    // The bars have to outlive what is made of them.
    explicit ShuffledMarket(const Market& market);

    // Makes the bars one at a time, so that many runs hold no copy of the market each.
    class Bars final : public BarSource {
    public:
        Bars(const ShuffledMarket& market, std::span<const std::uint64_t> order);

        const Snapshot* next() override;
        std::size_t size() const override { return order_.size(); }

    private:
        const ShuffledMarket& market_;
        std::span<const std::uint64_t> order_;
        std::size_t place_ = 0;
        std::vector<double> closes_;  // the last of each series
        Snapshot bar_;
    };

private:
    // What a bar of one series follows.
    struct Step {
        std::uint32_t series = 0;
        double close_before = 0.0;  // the last that was known; 0 where there was none
    };

    std::span<const Snapshot> bars_;
    std::vector<Step> steps_;                     // of the entries of all bars
    std::vector<std::size_t> first_steps_;        // of each bar
    std::vector<std::optional<Timestamp>> times_;  // likewise
    std::vector<double> first_closes_;            // of each series
};

}  // namespace torvex
