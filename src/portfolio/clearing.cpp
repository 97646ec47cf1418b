#include "portfolio/clearing.h"

#include <algorithm>

namespace torvex {

Clearing::Clearing(std::vector<double> cash)
    : triggers(cash.size() + 1),
      requests(cash.size() + 1),
      dues(cash.size()),
      least_cash(cash.size()),
      moved(cash.size()),
      opening_cash(std::move(cash)) {
    for (const double own : opening_cash) ledgers.push_back({own});
    ledgers.emplace_back();
}

double Clearing::equity(const Prices& prices) const {
    double equity = 0.0;
    for (const Ledger& ledger : ledgers) equity += ledger.equity(prices);
    return equity;
}

double Clearing::position(std::size_t row, const Symbol& symbol) const {
    const Flow* exchange = crossed.find(symbol);
    return ledgers[row].position(symbol) + (exchange ? exchange->delta_of(row) : 0.0);
}

double Clearing::position(const Symbol& symbol) const {
    double units = 0.0;
    for (std::size_t row = 0; row < ledgers.size(); ++row) units += position(row, symbol);
    return units;
}

Moves Clearing::holdings(const Symbol& symbol) const {
    Moves holdings;
    for (std::size_t row = 0; row < nobody(); ++row) holdings.push_back({row, position(row, symbol), {}});
    return holdings;
}

const Flow* Clearing::standing(const Symbol& symbol) const {
    if (const Flow* exchange = crossed.find(symbol)) return exchange;
    const Flow* flow = waiting.find(symbol);
    return flow && flow->stands ? flow : nullptr;
}

bool Clearing::is_at_rest() const {
    const auto is_empty = [](const SymbolTable<ExitLevels>& levels) { return levels.empty(); };
    const auto is_held = [&](const auto& own) { return !is_flat(position(own.first)); };
    const auto are_held = [&](const Ledger& ledger) { return std::ranges::all_of(ledger.positions, is_held); };
    return waiting.empty() && crossed.empty() && resting.empty() && ledgers[nobody()].positions.empty() &&
           std::ranges::all_of(triggers, is_empty) && std::ranges::all_of(ledgers, are_held);
}

}  // namespace torvex
