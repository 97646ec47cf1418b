// The positions that a run's fills open and close, one for each symbol, and the trades that this makes.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "backtest/run_report.h"

namespace torvex {

// What one fill closed of a position.
struct Trade {
    std::uint64_t entry_bar;  // at which the position was opened
    std::uint64_t exit_bar;
    Side side;  // that of the position: buy for a long
    double units;
    double entry_price;  // what the position's units cost on average
    double exit_price;
    double pnl;
    double return_ratio;  // of what the closed units cost; 0 where that is not above zero

    std::uint64_t bars_held() const { return exit_bar > entry_bar ? exit_bar - entry_bar : 0; }
};

class Positions {
public:
    Positions() = default;
    explicit Positions(std::span<const OpenPosition> open);  // which count as opened on bar 0

    // Gives the trade where the fill closes a position or a part of one. What stays open keeps its entry; only
    // what lies beyond a reversal begins with the fill.
    std::optional<Trade> book(const BarFill& fill);

    bool any_open() const { return !open_.empty(); }
    std::vector<Units> held() const;

    // From here on every position counts as opened on `bar`.
    void restart(std::uint64_t bar);
    // And as bought at the price that this gives for its symbol.
    void reprice(const auto& price_of) {
        for (Open& open : open_) open.position.entry_price = price_of(open.position.symbol);
    }
    void scale(double share);  // each becomes this share of itself

private:
    struct Open {
        OpenPosition position;
        std::uint64_t entry_bar;
        std::optional<double> most{};  // that was held: see after_fill
    };

    std::vector<Open> open_;
};

// What a run's fills came to.
struct Blotter {
    Blotter() = default;
    explicit Blotter(std::span<const BarFill> fills, std::uint64_t bars = 0) { read(fills, bars, 0, {}); }

    // Tells from here on of so many bars from `first_bar` on; `positions` are those that are open before it. The
    // fills may be listed symbol by symbol.
    void read(std::span<const BarFill> fills, std::uint64_t bars, std::uint64_t first_bar, Positions positions);

    std::vector<Trade> trades;       // in the order in which they closed
    std::uint64_t exposed_bars = 0;  // on which any position was open
};

}  // namespace torvex
