#include "wallet/paper/paper_wallet.h"

#include "wallet/saved_amounts.h"

namespace torvex {

PaperWallet::PaperWallet(double funds) { desk_.account.funds = desk_.account.initial_funds = funds; }

Result<PaperWallet> PaperWallet::create(double funds, PaperSettings settings) {
    if (Status status = settings.check(); !status) return std::unexpected(std::move(status.error()));
    if (!std::isfinite(funds)) return refuse(fill("funds must be finite, got {}", funds));
    PaperWallet wallet(funds);
    wallet.desk_.settings = std::move(settings);
    return wallet;
}

bool PaperWallet::has_orders() const {
    const Account& account = desk_.account;
    return !account.pending.empty() || !account.limits.empty() || !account.protective.empty();
}

std::vector<Rejection> PaperWallet::take_rejections() {
    std::vector<Rejection> rejections = desk_.log.take_rejections();
    std::erase_if(rejections, [&](const Rejection& rejection) { return desk_.is_users(rejection.id); });
    return rejections;
}

std::optional<double> PaperWallet::price(const Symbol& symbol) const {
    const Quote* quote = desk_.account.bars.find(symbol);
    return quote ? std::optional(quote->bar.close) : std::nullopt;
}

void PaperWallet::begin_run(std::span<const Units> owned) {
    desk_.log.take_rejections();
    desk_.begin_run(owned);
}

Refusable PaperWallet::adjust_funds(double delta) {
    double& funds = desk_.account.funds;
    const double adjusted = funds + delta;
    if (!std::isfinite(adjusted)) return std::unexpected(WalletError::non_finite_quantity);
    // A deposit is welcome even where it leaves the account in debt.
    if (delta < 0.0 && adjusted < -tolerance(funds)) return std::unexpected(WalletError::insufficient_funds);
    funds = adjusted;
    if (desk_.account.run) desk_.account.run->own.cash += delta;
    return {};
}

Refusable PaperWallet::set_costs_for(const Symbol& symbol, TradingCosts costs) {
    desk_.costs[symbol] = std::move(costs);
    return {};
}

void PaperWallet::reset() {
    Account& account = desk_.account;
    account.positions.clear();
    account.bars.clear();
    account.drop_all_orders();
    account.funds = account.initial_funds;
    account.next_id = {};
    account.unpaid_since.reset();
    account.unpaid_bars.reset();
    account.unpaid_rates.reset();
    account.run.reset();
    desk_.log.clear();
}

Status PaperWallet::restore_state(const Json& state) {
    Account restored = desk_.account;
    Status status = load(state, restored);
    if (status) {
        Account amounts = restored;
        amounts.bars.clear();  // prices may be missing
        status = check_amounts(save(amounts));
    }
    if (!status) return within("wallet: ", std::move(status));
    desk_.account = std::move(restored);
    return {};
}

}  // namespace torvex
