// What the closed trades of a run were worth together, in the order in which they closed.
#pragma once

#include "metrics/positions.h"
#include "metrics/ratios.h"

namespace torvex {

class Trades {
public:
    Trades() = default;
    explicit Trades(std::span<const Trade> trades);

    // Trades that made something, lost something, and neither.
    std::uint64_t total() const { return total_; }
    std::uint64_t wins() const { return wins_.count; }
    std::uint64_t losses() const { return losses_.count; }
    std::uint64_t flat() const { return flat_; }
    std::uint64_t longs() const { return longs_; }
    std::uint64_t shorts() const { return total_ - longs_; }
    // The longest row of trades without another between them.
    std::uint64_t consecutive_wins() const { return wins_.longest_row; }
    std::uint64_t consecutive_losses() const { return losses_.longest_row; }

    MaybeReal win_rate() const { return mean_of(static_cast<double>(wins_.count), total_); }
    MaybeReal win_rate_pct() const { return mean_of(100.0 * static_cast<double>(wins_.count), total_); }
    MaybeReal expectancy() const { return mean_of(pnl_, total_); }
    MaybeReal average_win() const { return mean_of(wins_.pnl, wins_.count); }
    MaybeReal average_loss() const { return mean_of(losses_.pnl, losses_.count); }
    MaybeReal largest_win() const { return wins_.largest; }
    MaybeReal largest_loss() const { return losses_.largest; }
    MaybeReal average_return() const { return mean_of(returns_, total_); }
    MaybeReal average_bars() const { return mean_of(bars_, total_); }
    std::optional<std::uint64_t> min_bars() const { return least_bars_; }
    std::optional<std::uint64_t> max_bars() const { return most_bars_; }

    MaybeReal profit_factor() const;   // what the wins made, over what the losses took
    MaybeReal payoff_ratio() const;    // an average win, over an average loss
    MaybeReal kelly_fraction() const;  // the share of the account to stake; negative where that is a bad idea

private:
    // The trades that ended on one side of zero.
    struct Outcome {
        std::uint64_t count = 0, row = 0, longest_row = 0;
        double pnl = -0.0;
        MaybeReal largest;

        void add(double trade_pnl);
    };

    std::uint64_t total_ = 0, flat_ = 0, longs_ = 0;
    Outcome wins_, losses_;
    double pnl_ = -0.0, returns_ = -0.0, bars_ = -0.0;
    std::optional<std::uint64_t> least_bars_, most_bars_;
};

}  // namespace torvex
