#include "wallet/wallet.h"

namespace torvex {

std::vector<Fill> Wallet::update(const Symbol& symbol, const Candle& bar) {
    const SymbolBar bars[] = {{symbol, bar}};
    return advance(bars);
}

Refusable Wallet::adjust_funds(double) { return std::unexpected(WalletError::unsupported); }

Refusable Wallet::set_costs_for(const Symbol&, TradingCosts) {
    return std::unexpected(WalletError::unsupported);
}

}  // namespace torvex
