#include <algorithm>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

// Those for which there are triggers, or were until now. An account that guards who leaves has to know who else holds the symbol
// by now.
void find_symbols(std::vector<Symbol>& symbols, const Clearing& clearing, bool guards_leavers) {
    symbols.clear();
    for (const auto& own : clearing.triggers) {
        for (const auto& entry : own) symbols.push_back(entry.first);
    }
    for (const GuardedHolding& holding : clearing.resting) symbols.push_back(holding.symbol);
    for (const auto& entry : clearing.waiting) {
        if (guards_leavers) symbols.push_back(entry.first);
    }
    std::ranges::sort(symbols);
    symbols.erase(std::ranges::unique(symbols).begin(), symbols.end());
}

// What each is to hold of a symbol. Those who wait for an order come last, and at the very end whose it mostly is: if it brings
// something else, that will be his. Nobody is always among them: by that the account knows of a symbol that all have left.
void add_holdings(Clearing& clearing, const Symbol& symbol) {
    const Flow* flow = clearing.waiting.find(symbol);
    const auto waits_for = [&](std::uint64_t row) { return flow && flow->stands ? flow->delta_of(row) : 0.0; };
    std::vector<GuardedHolding>& resting = clearing.resting;
    const auto before = static_cast<std::ptrdiff_t>(resting.size());
    for (std::size_t row = 0; row < clearing.ledgers.size(); ++row) {
        const double units = clearing.position(row, symbol) + waits_for(row);
        if (is_flat(units) && row != clearing.nobody()) continue;
        const ExitLevels* own = clearing.triggers[row].find(symbol);
        resting.push_back({symbol, row, units, own ? *own : ExitLevels()});
    }
    std::ranges::sort(resting.begin() + before, resting.end(), {}, [&](const GuardedHolding& holding) {
        return std::pair(std::fabs(waits_for(holding.owner)), holding.owner);
    });
}

}  // namespace

Submission Clearing::protect(std::size_t row, const Symbol& symbol, OrderKind kind, double price) {
    const OrderId id = next_id.take();
    if (!std::isfinite(price)) return reject(row, id, symbol, WalletError::non_finite_quantity);
    triggers[row][symbol].of(kind) = price;
    return id;
}

std::span<GuardedHolding> Clearing::guard() {
    guarded.clear();
    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        for (const auto& [symbol, own] : triggers[row]) {
            const double held = position(row, symbol);
            if (!is_flat(held)) guarded.push_back({symbol, row, held, own});
        }
    }
    std::ranges::sort(guarded, {},
                      [](const GuardedHolding& holding) { return std::tie(holding.symbol, holding.owner); });
    return guarded;
}

void Clearing::submit_triggers(Wallet& account) {
    // An account that only watches keeps its stops for what they were placed for.
    const Outbox* outbox = account.outbox();
    if (outbox && outbox->only_watches()) return;
    find_symbols(to_guard, *this, outbox != nullptr);
    resting.clear();
    for (const Symbol& symbol : to_guard) add_holdings(*this, symbol);
    account.guard_holdings(resting);
    std::erase_if(resting, [](const GuardedHolding& holding) { return holding.levels.is_empty(); });
}

}  // namespace torvex
