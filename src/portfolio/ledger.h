// What a child of a portfolio owns: its part of the account, kept as a small account of its own.
#pragma once

#include "wallet/rules.h"
#include "wallet/symbol_table.h"

namespace torvex {

using Marks = SymbolTable<double>;                          // the last price of each symbol
double price_of(const Marks& marks, const Symbol& symbol);  // 0 where there is none

struct Ledger {
    double cash = 0.0;                // may be less than nothing, where a fill cost more than was reckoned
    SymbolTable<double> positions{};  // signed units, none of them flat

    double position(const Symbol& symbol) const;
    double equity(const Marks& marks) const;
    double gross(const Marks& marks) const;  // the value of all positions, whichever way they are

    void apply(const Fill& fill);

    static constexpr const char* name = "struct Ledger";
    static constexpr auto fields() {
        return std::tuple{state("cash", &Ledger::cash), state("positions", &Ledger::positions)};
    }
};

}  // namespace torvex
