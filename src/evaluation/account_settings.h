// The paper account on which a document is evaluated. It opens anew for every run.
#pragma once

#include "evaluation/market.h"
#include "spec/costs/cost_config.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

struct AccountSettings {
    double cash = 1.0;
    PaperSettings paper{};
    CostConfig costs{};

    // Refuses what no account can be opened with. Ask once, before the first of many runs.
    Status check() const;

    // The account, on which each symbol of the market trades at its costs.
    Result<PaperWallet> open(const Market& market) const;
    SymbolTable<TradingCosts> costs_on(const Market& market) const;
};

}  // namespace torvex
