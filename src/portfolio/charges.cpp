#include <algorithm>

#include "portfolio/clearing.h"

namespace torvex {

// As if each were alone. What the account is spared, because some hold against others, is shared by all.
void Clearing::on_charges(const HoldingCharges& charges) {
    const auto share_out = [&](auto weight_of, auto cost_of, double whole_cost) {
        double weights = 0.0, spared = -whole_cost;
        for (const Ledger& ledger : ledgers) weights += weight_of(ledger), spared += cost_of(ledger);
        if (is_flat(weights)) return;
        for (Ledger& ledger : ledgers) {
            ledger.cash -= cost_of(ledger) - spared * weight_of(ledger) / weights;
        }
    };
    for (const HoldingCharges::Rate& rate : charges.rates) {
        const auto held = [&](const Ledger& ledger) { return ledger.position(rate.symbol); };
        double whole = 0.0;
        for (const Ledger& ledger : ledgers) whole += held(ledger);
        share_out([&](const Ledger& ledger) { return std::fabs(held(ledger)); },
                  [&](const Ledger& ledger) { return rate.of(held(ledger)); }, rate.of(whole));
    }
    if (charges.interest == 0.0) return;
    const auto borrowed = [](const Ledger& ledger) { return std::fmax(-ledger.cash, 0.0); };
    share_out(
        borrowed, [](const Ledger&) { return 0.0; }, charges.interest);
}

}  // namespace torvex
