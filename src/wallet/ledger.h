// What somebody owns of an account: a run beside the holdings of its user, or a child of a portfolio. His own
// fills move it, and nobody else's.
#pragma once

#include <ranges>

#include "wallet/held.h"
#include "wallet/marked_sum.h"
#include "wallet/symbol_table.h"

namespace torvex {

struct Ledger {
    double cash = 0.0;              // may be less than nothing, where a fill cost more than was reckoned
    SymbolTable<Held> positions{};  // none of them without units

    double position(const Symbol& symbol) const;
    std::vector<Units> held() const;  // in the order of the symbols' texts

    // The value of all positions and the cash, or of the positions alone, whichever way they are.
    double equity(const auto& price_of) const { return marked_sum(cash, values(price_of)); }
    double gross(const auto& price_of) const {
        return marked_sum(
            0.0, values(price_of) | std::views::transform([](double value) { return std::fabs(value); }));
    }

    void apply(const Fill& fill);

    static constexpr const char* name = "struct Ledger";
    static constexpr auto fields() {
        return std::tuple{state("cash", &Ledger::cash), state("positions", &Ledger::positions)};
    }

private:
    auto values(const auto& price_of) const {
        return positions | std::views::transform([&price_of](const auto& held) {
                   return held.second.units * price_of(held.first);
               });
    }
};

}  // namespace torvex
