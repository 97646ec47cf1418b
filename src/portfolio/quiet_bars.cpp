// Bars on which no child of a portfolio asks for anything, and nothing but prices moves: they pass by together.
#include <algorithm>
#include <numeric>

#include "portfolio/portfolio.h"

namespace torvex {
namespace {

// Whether the children wait for nothing, guard nothing and owe nothing. What they hold against each other the account knows
// nothing of, and it may cost something.
bool is_at_rest(const Clearing& clearing) {
    const auto is_empty = [](const auto& table) { return table.empty(); };
    const auto is_held = [&](const auto& held) { return !is_flat(clearing.position(held.first)); };
    return clearing.waiting.empty() && clearing.crossed.empty() && clearing.resting.empty() &&
           clearing.unclaimed.positions.empty() && std::ranges::all_of(clearing.triggers, is_empty) &&
           std::ranges::all_of(clearing.dues, [](double due) { return due == 0.0; }) &&
           std::ranges::all_of(clearing.ledgers, [&](const Ledger& ledger) {
               return std::ranges::all_of(ledger.positions, is_held);
           });
}

}  // namespace

std::size_t Portfolio::quiet_bars() const {
    // Shares may read how the children have done on each bar.
    const bool can_pass =
        has_begun_ && has_gate_bar_ && shares_.empty() && !is_any_ruined_ && is_at_rest(clearing_);
    std::size_t quiet = can_pass ? kSlice : 0;
    for (const auto& [name, child, has_bar] : children_) {
        quiet = has_bar && !child->guards() ? std::min(quiet, child->quiet_bars()) : 0;
    }
    return std::min(quiet, rebalance_.bars_until_one_holds(quiet));
}

// Notes what each child is worth after each of some bars, up to the first on which one of them has nothing left. Gives how many
// those are.
std::size_t Portfolio::note_equity(const BarsAhead& quiet) {
    const std::size_t rows = children_.size(), first = attribution_.equity.size();
    attribution_.equity.resize(first + quiet.size() * rows);
    std::size_t sound = quiet.size();
    for (std::size_t row = 0; row < rows; ++row) {
        const Ledger& ledger = clearing_.ledgers[row];
        passing_.clear();
        for (const auto& [symbol, own] : ledger.positions) {
            const std::span<const Candle> candles = quiet.candles_of(symbol);
            if (candles.empty()) return 0;
            passing_.push_back({&symbol, own.units, candles.data()});
        }
        for (std::size_t bar = 0; bar < sound; ++bar) {
            const double equity = attribution_.equity[first + bar * rows + row] =
                worth_after(bar, ledger.cash, passing_);
            if (!(equity > 0.0)) sound = bar;
        }
    }
    return sound;
}

bool Portfolio::pass_guarded(const BarsAhead& quiet, Wallet& account, std::vector<double>& worth) {
    const std::size_t rows = children_.size(), first = attribution_.equity.size(), told = worth.size();
    account.add_worth_after(quiet.first(note_equity(quiet)), worth);
    const std::size_t passed = worth.size() - told;
    attribution_.equity.resize(first + passed * rows);
    if (passed == 0) return false;

    const BarsAhead bars = quiet.first(passed);
    clearing_.update(bars.back());
    for (PortfolioChild& child : children_) child.strategy->pass(bars);
    for (std::size_t bar = 0; bar < passed; ++bar) {
        const auto equity = attribution_.equity.begin() + first + bar * rows;
        book_->mark_equity(std::accumulate(equity, equity + rows, 0.0));
        attribution_.moved.insert(attribution_.moved.end(), moved_.begin(), moved_.end());
    }
    std::ranges::fill(clearing_.moved, 0.0);
    rebalance_.pass(passed);
    patience_.take(bars);
    return passed == quiet.size();
}

}  // namespace torvex
