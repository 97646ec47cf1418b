#include "portfolio/ledger.h"

namespace torvex {

double price_of(const Marks& marks, const Symbol& symbol) {
    const double* price = marks.find(symbol);
    return price ? *price : 0.0;
}

double Ledger::position(const Symbol& symbol) const {
    const double* units = positions.find(symbol);
    return units ? *units : 0.0;
}

double Ledger::equity(const Marks& marks) const {
    double value = 0.0;
    for (const auto& [symbol, units] : positions) value += units * price_of(marks, symbol);
    return value + cash;
}

double Ledger::gross(const Marks& marks) const {
    double value = 0.0;
    for (const auto& [symbol, units] : positions) value += std::fabs(units) * price_of(marks, symbol);
    return value;
}

void Ledger::apply(const Fill& fill) {
    cash -= fill.signed_units() * fill.price + fill.commission;
    const double moved = position(fill.symbol) + fill.signed_units();
    is_flat(moved) ? positions.erase(fill.symbol) : void(positions[fill.symbol] = moved);
}

}  // namespace torvex
