// What it costs to hold positions and to borrow cash from one bar to the next.
#pragma once

#include "market/atom.h"
#include "wallet/paper/desk.h"
#include "wallet/wallet.h"

namespace torvex {

class HoldingCosts {
public:
    // Reads the time of the coming bar, and the rate that the symbol's carry model samples.
    void observe(const Desk& desk, const Symbol& symbol, const Atom& atom);

    // Charges the carry of what was held coming into the bar, and interest on what was borrowed. Tells at what rates,
    // where a run has to share the charge out.
    void charge(Desk& desk, std::span<const Fed> fed, HoldingCharges* told);

    CarryCoverage coverage() const { return coverage_; }

private:
    // What holding a symbol costs the account. Adds what its user pays of it during a run.
    double carry(const Desk& desk, const Fed& fed, double& users, HoldingCharges* told);

    // The part of a year since an earlier bar, as far as the times of bars tell it.
    std::optional<double> elapsed(const Desk& desk, std::optional<std::int64_t> since) const;

    // What funding is due on this bar, if any is.
    std::optional<double> rate_of(const Account& account, const Symbol& symbol) const;

    struct Sample {
        double rate;
        std::uint64_t bar_number;  // counts for this bar only
    };
    SymbolTable<Sample> samples_;
    std::optional<Timestamp> bar_time_;
    CarryCoverage coverage_;
};

}  // namespace torvex
