#include "wallet/paper/paper_wallet.h"

namespace torvex {

PaperWallet::PaperWallet(double funds) { books_.account.funds = books_.account.initial_funds = funds; }

Result<PaperWallet> PaperWallet::create(double funds, PaperSettings settings) {
    if (Status status = settings.check(); !status) return std::unexpected(std::move(status.error()));
    PaperWallet wallet(funds);
    wallet.books_.settings = std::move(settings);
    return wallet;
}

std::optional<double> PaperWallet::price(const Symbol& symbol) const {
    const Quote* quote = books_.account.bars.find(symbol);
    return quote ? std::optional(quote->bar.close) : std::nullopt;
}

std::vector<Units> PaperWallet::positions() const {
    std::vector<Units> positions;
    for (const auto& [symbol, units] : books_.account.positions) positions.push_back({symbol, units});
    return positions;
}

Refusable PaperWallet::adjust_funds(double delta) {
    double& funds = books_.account.funds;
    const double adjusted = funds + delta;
    if (!std::isfinite(adjusted)) return std::unexpected(WalletError::non_finite_quantity);
    // A deposit is welcome even where it leaves the account in debt.
    if (delta < 0.0 && adjusted < -tolerance(funds)) return std::unexpected(WalletError::insufficient_funds);
    funds = adjusted;
    return {};
}

Refusable PaperWallet::set_costs_for(const Symbol& symbol, TradingCosts costs) {
    books_.costs[symbol] = std::move(costs);
    return {};
}

void PaperWallet::reset() {
    Account& account = books_.account;
    account.positions.clear();
    account.bars.clear();
    account.drop_all_orders();
    account.funds = account.initial_funds;
    account.next_id = {};
    books_.log.clear();
}

Status PaperWallet::restore_state(const Json& state) {
    Status status = load(state, books_.account);
    return status ? std::move(status) : within("wallet: ", std::move(status));
}

}  // namespace torvex
