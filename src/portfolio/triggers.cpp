#include <algorithm>

#include "portfolio/clearing.h"

namespace torvex {

Submission Clearing::protect(std::size_t row, const Symbol& symbol, OrderKind kind, double price) {
    const OrderId id = next_id.take();
    if (!std::isfinite(price)) return reject(row, id, symbol, WalletError::non_finite_quantity);
    triggers[row][symbol].of(kind) = price;
    return id;
}

std::span<GuardedPart> Clearing::guard() {
    parts.clear();
    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        for (const auto& [symbol, own] : triggers[row]) {
            const double held = position(row, symbol);
            if (!is_flat(held)) parts.push_back({symbol, row, held, own});
        }
    }
    std::ranges::sort(parts, {}, [](const GuardedPart& part) { return std::tie(part.symbol, part.owner); });
    return parts;
}

void Clearing::submit_triggers(Wallet& account) {
    // An account that only watches leaves its orders as they are, and they go on closing what they were placed for.
    if (const Outbox* outbox = account.outbox(); outbox && outbox->only_watches()) return;
    guarded.clear();
    for (const auto& own : triggers) {
        for (const auto& entry : own) guarded.push_back(entry.first);
    }
    for (const GuardedPart& part : resting) guarded.push_back(part.symbol);
    // An account that guards who leaves has to know who else holds the symbol by now.
    for (const auto& entry : waiting) {
        if (account.outbox()) guarded.push_back(entry.first);
    }
    std::ranges::sort(guarded);
    guarded.erase(std::ranges::unique(guarded).begin(), guarded.end());

    resting.clear();
    for (const Symbol& symbol : guarded) {
        const double* nobodys = told_to_hold.find(symbol);  // what else is unclaimed is about to go
        resting.push_back({symbol, kNobody, nobodys ? *nobodys : 0.0});
        const Flow* flow = waiting.find(symbol);
        const auto waits_for = [&](std::size_t row) {
            return flow && flow->stands ? flow->delta_of(row) : 0.0;
        };
        for (const bool waits : {false, true}) {
            for (std::size_t row = 0; row < ledgers.size(); ++row) {
                const double units = position(row, symbol) + waits_for(row);
                if ((waits_for(row) != 0.0) != waits || is_flat(units)) continue;
                const ExitLevels* own = triggers[row].find(symbol);
                resting.push_back({symbol, row, units, own ? *own : ExitLevels()});
            }
        }
    }
    account.guard_parts(resting);
    std::erase_if(resting, [](const GuardedPart& part) { return part.levels.is_empty(); });
}

}  // namespace torvex
