/*
 * Opens the paper account of a run and gives each symbol of the market its costs. check creates an
 * account from the same cash and settings and drops it, so it needs no market and says nothing
 * about costs.
 */
#include "evaluation/account_settings.h"

namespace torvex {

Status AccountSettings::check() const {
    const Result<PaperWallet> account = PaperWallet::create(cash, paper);
    return account ? Status() : std::unexpected(account.error());
}

Result<PaperWallet> AccountSettings::open(const Market& market) const {
    Result<PaperWallet> account = PaperWallet::create(cash, paper);
    if (!account) return account;
    for (const auto& [symbol, costs] : costs_on(market)) account->set_costs_for(symbol, costs);
    return account;
}

SymbolTable<TradingCosts> AccountSettings::costs_on(const Market& market) const {
    SymbolTable<TradingCosts> all;
    for (const auto& [symbol, stream] : market.series()) {
        const auto interval = stream ? std::optional<std::string_view>(stream->str()) : std::nullopt;
        // Costs are kept by symbol alone, so of two series of one symbol the later would decide.
        all[symbol] = costs.resolve(symbol.str(), interval);
    }
    return all;
}

}  // namespace torvex
