// The account as a child of a portfolio sees it: its own ledger. What it submits reaches the account with the
// orders of its siblings, and is answered through the portfolio.
#pragma once

#include "portfolio/clearing.h"

namespace torvex {

class LedgerWallet final : public Wallet {
public:
    LedgerWallet(Clearing& clearing, std::size_t row, Wallet& account)
        : clearing_(clearing), ledger_(clearing.ledgers[row]), row_(row), account_(account) {}

    double funds() const override { return ledger_.cash; }
    Units position(const Symbol& symbol) const override { return {symbol, ledger_.position(symbol)}; }
    Units awaited(const Symbol& symbol) const override;
    std::optional<double> price(const Symbol& symbol) const override;
    double equity() const override { return ledger_.equity(clearing_.marks); }
    std::vector<Units> positions() const override;

    Submission set_position(const Units& target) override;
    Submission set(const Symbol& symbol, Side side, Size size) override {
        return clearing_.ask(row_, symbol, side, size);
    }
    Refusable cancel_market(const Symbol& symbol) override;
    // A trigger is always for all that the child holds.
    Submission set_stop(const Symbol& symbol, double trigger, Size) override {
        return clearing_.protect(row_, symbol, OrderKind::stop, trigger);
    }
    Submission set_take_profit(const Symbol& symbol, double trigger, Size) override {
        return clearing_.protect(row_, symbol, OrderKind::take_profit, trigger);
    }
    Refusable cancel_protective(const Symbol& symbol) override;

    // Nothing fills at once.
    std::vector<Fill> settle_position(const Symbol& symbol, double target) override;
    std::vector<Fill> flatten() override;

    Outbox* outbox() override { return account_.outbox(); }
    bool can_short() const override { return account_.can_short(); }
    double deployment() const override { return account_.deployment(); }
    std::optional<double> leverage(const Symbol& symbol) const override { return account_.leverage(symbol); }
    Ceiling ceiling(const Symbol& symbol, const Size& size) const override {
        return account_.ceiling(symbol, size);
    }
    std::optional<std::string> quote_ccy() const override { return {}; }
    std::vector<std::string> data_sources() const override { return account_.data_sources(); }

    // The portfolio hands over refusals, and prices come from the account.
    std::vector<Rejection> take_rejections() override { return {}; }
    std::vector<Fill> advance(std::span<const SymbolBar> bars) override;

    Submission set_limit(const Symbol&, Side, Size, double) override {
        return std::unexpected(WalletError::unsupported);
    }
    Refusable cancel_limit(const Symbol&) override { return {}; }
    Refusable cancel(OrderId) override { return std::unexpected(WalletError::unsupported); }

private:
    const Flow* waiting(const Symbol& symbol) const;  // from an earlier bar

    Clearing& clearing_;
    const Ledger& ledger_;
    std::size_t row_;
    Wallet& account_;
};

}  // namespace torvex
