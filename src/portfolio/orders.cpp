#include <algorithm>

#include "portfolio/clearing.h"

namespace torvex {
namespace {

// What all children ask for in one symbol.
struct Net {
    Flow flow;
    double shares = 0.0, money = 0.0;  // the targets of those who want shares of their account
};

// Whether a position is to grow by more than half of what the account can still carry.
bool is_tight(const Clearing& clearing, const Wallet& account, const Symbol& symbol, double growth) {
    if (!(growth > 0.0)) return false;
    double gross = 0.0;
    for (const auto& [other, units] : account.positions())
        gross += std::fabs(units) * price_of(clearing.marks, other);
    return growth > 0.5 * (account.leverage(symbol).value_or(1.0) * clearing.equity() - gross);
}

// A share of the account is reckoned anew at the next open, and cut to what the account can carry. That is what a child would
// get on its own, but it also moves what siblings hold who ask for nothing. Beside those an order is for units, which fill
// as they are or not at all, unless the account has little room left.
Submission send(const Clearing& clearing, Wallet& account, const Net& net) {
    const Symbol& symbol = net.flow.symbol;
    const double held = account.position(symbol).units, target = held + net.flow.delta;
    const double beside = is_flat(target - net.shares) ? 0.0 : target - net.shares;
    const double price = price_of(clearing.marks, symbol), equity = clearing.equity();
    const double growth = (std::fabs(target) - std::fabs(held)) * price;
    const bool has_shares = !is_flat(target) && !is_flat(net.shares) && equity > 0.0;
    if (!has_shares || (beside != 0.0 && !is_tight(clearing, account, symbol, growth))) {
        return account.set_position({symbol, target});
    }
    const double money = net.money + beside * price / account.deployment();
    return account.set(symbol, target > 0.0 ? Side::buy : Side::sell, Size::value_fraction(money / equity));
}

}  // namespace

Clearing::Clearing(std::vector<double> cash)
    : triggers(cash.size()), requests(cash.size()), opening_cash(std::move(cash)) {
    for (const double own : opening_cash) ledgers.push_back({own});
}

double Clearing::equity() const {
    double equity = 0.0;
    for (const Ledger& ledger : ledgers) equity += ledger.equity(marks);
    return equity;
}

void Clearing::submit_orders(Wallet& account) {
    SymbolTable<Net> nets;
    for (std::size_t row = 0; row < ledgers.size(); ++row) {
        settle_requests(row, account);
        for (const auto& [symbol, request] : requests[row]) {
            Net& net = nets[symbol];
            const double delta = request.target - ledgers[row].position(symbol);
            net.flow.symbol = symbol;
            net.flow.legs.push_back({row, delta, request.id});
            net.flow.delta += delta;
            if (!request.size.is_share_of_account()) continue;
            net.shares += request.target;
            net.money += request.money;
        }
        requests[row].clear();
    }

    std::vector<Net*> queue;  // as they were asked for
    for (auto& [symbol, net] : nets) queue.push_back(&net);
    std::ranges::sort(queue, {}, [](const Net* net) { return net->flow.legs.front().id; });
    for (Net* net : queue) {
        Flow& flow = net->flow;
        const auto moves = [](const Flow::Leg& leg) { return !is_flat(leg.delta); };
        if (is_flat(flow.delta) && std::ranges::any_of(flow.legs, moves)) {
            crossed[flow.symbol] = std::move(flow);
        } else if (const Submission order = send(*this, account, *net)) {
            flow.order = *order;
            waiting[flow.symbol] = std::move(flow);
        } else {
            for (const Flow::Leg& leg : flow.legs) reject(leg.row, leg.id, flow.symbol, order.error());
        }
    }
}

}  // namespace torvex
