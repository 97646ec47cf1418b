#include "portfolio/ledger_wallet.h"

#include "wallet/target.h"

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

const Flow* LedgerWallet::waiting(const Symbol& symbol) const {
    const Flow* flow = clearing_.standing(symbol);
    return flow && flow->move_of(row_) ? flow : nullptr;
}

Units LedgerWallet::awaited(const Symbol& symbol) const {
    const double held = ledger_.position(symbol);
    const Request* request = clearing_.requests[row_].find(symbol);
    if (const Flow* flow = waiting(symbol); flow && !request) {
        const Move& move = *flow->move_of(row_);
        if (!move.request) return {symbol, held + move.delta};
        request = &*move.request;
    }
    if (!request) return {symbol, held};
    const Means means{funds(), equity(), held, deployment()};
    return {symbol, target_of(request->side, request->size, clearing_.marks(symbol), means)};
}

// What siblings have asked for with it stays, and is ordered anew.
Refusable LedgerWallet::cancel_market(const Symbol& symbol) {
    clearing_.requests[row_].erase(symbol);
    const Flow* flow = waiting(symbol);
    if (!flow) return {};
    if (flow->moves.size() > 1) {
        set_position(position(symbol));
    } else {
        if (flow->order) account_.cancel(*flow->order);
        clearing_.waiting.erase(symbol);
    }
    return {};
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
