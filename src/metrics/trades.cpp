#include "metrics/trades.h"

#include <algorithm>

namespace torvex {

Trades::Trades(std::span<const Trade> trades) : total_(trades.size()) {
    for (const Trade& trade : trades) {
        // Whatever is no win ends a row of wins.
        if (!(trade.pnl > 0.0)) wins_.row = 0;
        if (!(trade.pnl < 0.0)) losses_.row = 0;
        if (trade.pnl > 0.0) wins_.add(trade.pnl);
        if (trade.pnl < 0.0) losses_.add(trade.pnl);
        flat_ += trade.pnl == 0.0;
        longs_ += trade.side == Side::buy;
        pnl_ += trade.pnl;
        returns_ += trade.return_ratio;

        const std::uint64_t bars = trade.bars_held();
        bars_ += static_cast<double>(bars);
        least_bars_ = std::min(bars, least_bars_.value_or(bars));
        most_bars_ = std::max(bars, most_bars_.value_or(bars));
    }
}

void Trades::Outcome::add(double trade_pnl) {
    ++count;
    longest_row = std::max(longest_row, ++row);
    pnl += trade_pnl;
    if (!largest || std::fabs(trade_pnl) > std::fabs(*largest)) largest = trade_pnl;
}

MaybeReal Trades::profit_factor() const { return ratio(wins_.pnl, -losses_.pnl); }

MaybeReal Trades::payoff_ratio() const {
    if (!average_win() || !average_loss()) return {};
    return ratio(*average_win(), -*average_loss());
}

MaybeReal Trades::kelly_fraction() const {
    const MaybeReal payoff = payoff_ratio();
    if (!payoff || !(*payoff > 0.0)) return {};
    return *win_rate() - (1.0 - *win_rate()) / *payoff;
}

}  // namespace torvex
