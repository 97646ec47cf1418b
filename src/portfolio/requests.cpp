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

// The units that stay while an order goes to its target: none of a position that it turns round, which it ends first.
double staying(double held, double target) { return held * target > 0.0 ? std::fabs(held) : 0.0; }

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
    const double size = std::fabs(fitted.target), kept = staying(held, target);
    const double others = purse.gross - kept * price;
    if (size > std::fabs(held) && ceiling.is_exceeded(size * price, purse.equity, others)) {
        const double room = (ceiling.multiple * purse.equity - others) / price;
        fitted.target = std::copysign(std::fmax(room, kept), fitted.target);
        if (!fitted.error) fitted.error = WalletError::exposure_limit;
    }
    return fitted;
}

// What is left beside the orders that the child still waits for.
Purse purse_of(const Clearing& clearing, std::size_t row, const Means& means) {
    const Ledger& ledger = clearing.ledgers[row];
    Purse purse{means.funds, means.equity, ledger.gross(clearing.marks)};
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
void fit(Clearing& clearing, std::size_t row, const Means& means, const Wallet& account) {
    const Ledger& ledger = clearing.ledgers[row];
    SymbolTable<Request>& requests = clearing.requests[row];
    Purse purse = purse_of(clearing, row, means);
    std::vector<std::pair<Turn, Symbol>> queue;
    const auto going = [&](const Symbol& symbol, double target) {
        const double held = ledger.position(symbol);
        return (std::fabs(held) - staying(held, target)) * clearing.marks(symbol);
    };
    for (const auto& [symbol, request] : requests) {
        queue.push_back({{ledger.position(symbol), request.target, request.id}, symbol});
        purse.gross -= going(symbol, request.target);
    }
    std::ranges::sort(queue);
    for (const auto& [turn, symbol] : queue) {
        Request& request = *requests.find(symbol);
        const double price = clearing.marks(symbol), held = ledger.position(symbol);
        const Ceiling ceiling{account.leverage(symbol).value_or(1.0)};
        const auto [target, error] = fitted(held, request.target, price, purse, ceiling);
        if (error && (!request.size.is_share_of_account() || is_flat(target - held))) {
            clearing.reject(row, request.id, symbol, *error);
            purse.gross += going(symbol, request.target);
            requests.erase(symbol);
            continue;
        }
        purse.cash -= (target - held) * price;
        purse.gross += (std::fabs(target) - staying(held, request.target)) * price;
        request.target = target;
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
    const double owed = std::fmax(-dues[row], 0.0);  // to its siblings
    Means means{ledger.cash - owed, ledger.equity(marks) - owed, 0.0, account.deployment()};
    for (auto& [symbol, request] : requests[row]) {
        const double held = means.position = ledger.position(symbol);
        request.target = toward(request.side, units_of(request.size, marks(symbol), means));
        const bool is_scaled_down = request.target * held > 0.0 && std::fabs(request.target) > request.most;
        if (is_scaled_down) request.target = std::copysign(request.most, held);
    }
    if (ledgers.size() > 1)
        fit(*this, row, means, account);  // the account itself fits what an only child asks for
}

}  // namespace torvex
