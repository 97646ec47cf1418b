#include <algorithm>

#include "portfolio/clearing.h"
#include "wallet/purse.h"
#include "wallet/target.h"

namespace torvex {
namespace {

// At an open, all that the child has. Before, what is left beside the orders that it still waits for.
Purse purse_of(const Clearing& clearing, std::size_t row, const Means& means, Wallet& account,
               const Prices& prices) {
    const Ledger& ledger = clearing.ledgers[row];
    Purse purse{means.funds, means.equity, ledger.gross(prices)};
    if (prices.opening) {
        purse.account = account.stepped_bars();
        return purse;
    }
    for (const SymbolTable<Flow>* flows : {&clearing.waiting, &clearing.crossed}) {
        for (const auto& [symbol, flow] : *flows) {
            if (clearing.requests[row].find(symbol)) continue;  // which replaces it
            const double price = prices(symbol), held = ledger.position(symbol);
            const double moved = flow.stands ? flow.delta_of(row) : 0.0;
            purse.cash -= moved * price;
            purse.gross += (std::fabs(held + moved) - std::fabs(held)) * price;
        }
    }
    return purse;
}

// Leaves of the requests of a child what its ledger can carry.
void fit(Clearing& clearing, std::size_t row, const Means& means, Wallet& account, const Prices& prices) {
    const bool waits_for_open =
        !prices.opening && account.stepped_bars();  // where there may be room for a share
    SymbolTable<Request>& requests = clearing.requests[row];
    std::vector<Claim> claims;
    for (const auto& [symbol, request] : requests) {
        claims.push_back({symbol, request.id, clearing.ledgers[row].position(symbol), request.target,
                          prices(symbol), request.size.is_share_of_account(),
                          account.ceiling(symbol, request.size)});
    }
    purse_of(clearing, row, means, account, prices).fit(claims);
    for (const Claim& claim : claims) {
        if (claim.refusal && !(claim.is_share && waits_for_open)) {
            clearing.reject(row, claim.id, claim.symbol, *claim.refusal);
            requests.erase(claim.symbol);
        } else {
            requests.find(claim.symbol)->target = claim.target;
        }
    }
}

// Whether the price is beyond a trigger of a child, so that the account closes its holding at once.
bool is_reached(const Clearing& clearing, std::size_t row, const Symbol& symbol) {
    const ExitLevels* levels = clearing.triggers[row].find(symbol);
    if (!levels) return false;
    const double way = clearing.ledgers[row].position(symbol) < 0.0 ? -1.0 : 1.0,
                 price = clearing.marks(symbol);
    return (levels->stop && way * (price - *levels->stop) <= 0.0) ||
           (levels->take_profit && way * (price - *levels->take_profit) >= 0.0);
}

}  // namespace

Submission Clearing::reject(std::size_t row, OrderId id, const Symbol& symbol, WalletError error) {
    rejections.push_back({row, {id, symbol, error, OrderKind::market}});
    return std::unexpected(error);
}

Submission Clearing::ask(std::size_t row, const Symbol& symbol, Side side, Size size) {
    const OrderId id = next_id.take();
    const double* price = marks.find(symbol);
    if (!price) return reject(row, id, symbol, WalletError::no_price);
    if (*price <= 0.0) return reject(row, id, symbol, WalletError::non_positive_price);
    if (!std::isfinite(size.number)) return reject(row, id, symbol, WalletError::non_finite_quantity);
    requests[row][symbol] = {side, size, id};
    return id;
}

// All that is nobody's is to go, but for what a closeout has told the account to hold. Where it makes up for a child whose stop
// traded as a process died, that child is out.
void Clearing::ask_for_nobody() {
    for (const auto& [symbol, units] : ledgers[nobody()].held()) {
        const double* told = told_to_hold.find(symbol);
        const double kept = std::clamp(told ? *told : 0.0, std::fmin(units, 0.0), std::fmax(units, 0.0));
        if (is_flat(units - kept, units)) continue;
        ask(nobody(), symbol, kept < 0.0 ? Side::sell : Side::buy, Size::units(kept));
        for (std::size_t row = 0; row < nobody(); ++row) {
            const double held = ledgers[row].position(symbol);
            const Request* request = requests[row].find(symbol);
            const bool stays = !request || request->wants(held);
            if (held * units < 0.0 && stays && is_reached(*this, row, symbol))
                ask(row, symbol, Side::buy, Size::units(0.0));
        }
    }
}

// What waits since an earlier bar goes on waiting, unless somebody takes it back: he asks for what he has.
void Clearing::refuse_requests() {
    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        for (const auto& [symbol, request] : std::exchange(requests[row], {})) {
            Flow* flow = waiting.find(symbol);
            if (flow && request.size == Size::units(ledgers[row].position(symbol))) {
                flow->trade_beside(row, flow->delta_of(row));
            } else {
                reject(row, request.id, symbol, WalletError::venue_failure);
            }
        }
    }
}

void Clearing::scale_down(std::size_t row, const Units& most) {
    const Symbol& symbol = most.symbol;
    if (!requests[row].find(symbol)) {
        // What it has asked for before and still waits for a bar is asked for anew: a way out must not get lost.
        const Flow* waits = standing(symbol);
        const double moved = waits ? waits->delta_of(row) : 0.0;
        const double target = moved == 0.0 ? most.units : ledgers[row].position(symbol) + moved;
        ask(row, symbol, target < 0.0 ? Side::sell : Side::buy, Size::units(target));
    }
    if (Request* request = requests[row].find(symbol)) request->most = std::fabs(most.units);
}

void Clearing::settle_requests(std::size_t row, Wallet& account, const Prices& prices) {
    if (requests[row].empty()) return;
    const Ledger& ledger = ledgers[row];
    const double owed = row == nobody() ? 0.0 : std::fmax(-dues[row], 0.0);  // to its siblings
    Means means{ledger.cash - owed, ledger.equity(prices) - owed, 0.0, account.deployment()};
    for (auto& [symbol, request] : requests[row]) {
        const double held = means.position = ledger.position(symbol);
        request.target = target_of(request.side, request.size, prices(symbol), means);
        const bool is_scaled_down = request.target * held > 0.0 && std::fabs(request.target) > request.most;
        if (is_scaled_down) request.target = std::copysign(request.most, held);
    }
    if (has_siblings())
        fit(*this, row, means, account, prices);  // the account itself fits what an only child asks for
}

}  // namespace torvex
