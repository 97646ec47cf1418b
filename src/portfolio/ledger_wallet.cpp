#include "portfolio/ledger_wallet.h"

namespace torvex {

std::optional<double> LedgerWallet::price(const Symbol& symbol) const {
    const double* price = clearing_.marks.find(symbol);
    return price ? std::optional(*price) : std::nullopt;
}

std::vector<Units> LedgerWallet::positions() const { return ledger_.held(); }

Submission LedgerWallet::set_position(const Units& target) {
    return set(target.symbol, target.units < 0.0 ? Side::sell : Side::buy, Size::units(target.units));
}

Refusable LedgerWallet::cancel_protective(const Symbol& symbol) {
    clearing_.triggers[row_].erase(symbol);
    return {};
}

void LedgerWallet::stay_out(const Symbol& symbol, Side side) {
    const Outbox* outbox = account_.outbox();
    const Flow* flow = clearing_.waiting.find(symbol);
    const bool waits = outbox && flow && flow->order && outbox->is_waiting(*flow->order);
    if (waits && toward(side, flow->delta_of(row_)) > 0.0) set_position({symbol, 0.0});
}

std::vector<Fill> LedgerWallet::settle_position(const Symbol& symbol, double target) {
    cancel_protective(symbol);
    set_position({symbol, target});
    return {};
}

std::vector<Fill> LedgerWallet::flatten() {
    for (const auto& [symbol, held] : ledger_.positions) settle_position(symbol, 0.0);
    return {};
}

std::vector<Fill> LedgerWallet::advance(std::span<const SymbolBar> bars) {
    ensure(bars.empty(), "LedgerWallet::update: the driver should update the account wallet, not a handle.");
    return {};
}

}  // namespace torvex
