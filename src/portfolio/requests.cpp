#include <algorithm>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

// What a child can spend while its requests are gone through.
struct Purse {
    double cash, equity, gross;
};

struct Fitted {
    double target;
    std::optional<WalletError> error{};  // why it is not what was asked for
};

// The part of a position that a ledger can carry, by the rules of every account.
Fitted fitted(double held, double target, double price, const Purse& purse, Ceiling ceiling) {
    Fitted fitted{target};
    if (only_shrinks(held, target)) return fitted;
    if (target > held && ceiling.lacks_cash((target - held) * price, purse.cash)) {
        // A child that has lost everything can still buy back what it is short of.
        const double carried = held + std::fmax(purse.cash, 0.0) / price;
        fitted.target = std::fmax(carried, std::fmin(target, 0.0));
        if (fitted.target < target) fitted.error = WalletError::insufficient_funds;
    }
    const double size = std::fabs(fitted.target), others = purse.gross - std::fabs(held) * price;
    if (size > std::fabs(held) && ceiling.is_exceeded(size * price, purse.equity, others)) {
        const double room = (ceiling.multiple * purse.equity - others) / price;
        const double kept = held * target > 0.0 ? std::fabs(held) : 0.0;
        fitted.target = std::copysign(std::fmax(room, kept), fitted.target);
        if (!fitted.error) fitted.error = WalletError::exposure_limit;
    }
    return fitted;
}

// What a child can spend beside the orders that it still waits for.
Purse purse_of(const Clearing& clearing, std::size_t row) {
    const Ledger& ledger = clearing.ledgers[row];
    Purse purse{ledger.cash, ledger.equity(clearing.marks), ledger.gross(clearing.marks)};
    for (const auto& [symbol, flow] : clearing.waiting) {
        if (clearing.requests[row].find(symbol)) continue;  // which replaces it
        const double price = clearing.marks(symbol), held = ledger.position(symbol);
        const double moved = flow.stands ? flow.delta_of(row) : 0.0;
        purse.cash -= moved * price;
        purse.gross += (std::fabs(held + moved) - std::fabs(held)) * price;
    }
    return purse;
}

// Leaves of the requests of a child what its ledger can carry, those first that make room. Shares of the account
// are cut to that, and units refused.
void fit(Clearing& clearing, std::size_t row, const Wallet& account) {
    const Ledger& ledger = clearing.ledgers[row];
    SymbolTable<Request>& requests = clearing.requests[row];
    Purse purse = purse_of(clearing, row);
    std::vector<std::pair<Turn, Symbol>> queue;
    for (const auto& [symbol, request] : requests) {
        queue.push_back({{ledger.position(symbol), request.target, request.id}, symbol});
    }
    std::ranges::sort(queue);
    for (const auto& [turn, symbol] : queue) {
        Request& request = *requests.find(symbol);
        const double price = clearing.marks(symbol), held = ledger.position(symbol);
        const Ceiling ceiling{account.leverage(symbol).value_or(1.0)};
        const auto [target, error] = fitted(held, request.target, price, purse, ceiling);
        if (error && (!request.size.is_share_of_account() || is_flat(target - held))) {
            clearing.reject(row, request.id, symbol, *error);
            requests.erase(symbol);
            continue;
        }
        request.target = target;
        purse.cash -= (target - held) * price;
        purse.gross += (std::fabs(target) - std::fabs(held)) * price;
    }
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

void Clearing::scale_down(std::size_t row, const Units& most) {
    if (Request* request = requests[row].find(most.symbol)) {
        request->most = std::fabs(most.units);
    } else {
        ask(row, most.symbol, most.units < 0.0 ? Side::sell : Side::buy, Size::units(most.units));
    }
}

void Clearing::settle_requests(std::size_t row, const Wallet& account) {
    if (requests[row].empty()) return;
    const Ledger& ledger = ledgers[row];
    const double equity = ledger.equity(marks);
    for (auto& [symbol, request] : requests[row]) {
        const double held = ledger.position(symbol), price = marks(symbol);
        const Means means{ledger.cash, equity, held, account.deployment()};
        request.target = toward(request.side, units_of(request.size, price, means));
        const bool is_scaled_down = request.target * held > 0.0 && std::fabs(request.target) > request.most;
        if (is_scaled_down) request.target = std::copysign(request.most, held);
    }
    if (ledgers.size() > 1) fit(*this, row, account);  // the account itself fits what an only child asks for
}

}  // namespace torvex
