#include "wallet/ledger.h"

namespace torvex {

double Ledger::position(const Symbol& symbol) const {
    const Held* held = positions.find(symbol);
    return held ? held->units : 0.0;
}

std::vector<Units> Ledger::held() const {
    std::vector<Units> held;
    for (const auto& [symbol, own] : positions) held.push_back({symbol, own.units});
    return held;
}

void Ledger::apply(const Fill& fill) {
    cash -= fill.signed_units() * fill.price + fill.commission;
    Held& held = positions[fill.symbol];
    held.move(fill.signed_units());
    if (held.units == 0.0) positions.erase(fill.symbol);
}

}  // namespace torvex
