#include <algorithm>

#include "wallet/paper/fills.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

std::vector<Order> PaperWallet::settle_position(const Symbol& symbol, double target) {
    Account& account = books_.account;
    account.drop_orders_of(symbol);
    OrderId id = account.next_id.take();

    WalletError error = WalletError::no_price;
    if (account.bars.find(symbol)) {
        const Execution order{symbol, OrderKind::market, id, account.price(symbol), target};
        const auto outcome = fill_at(books_, order, rest_beside(account, order, Mark::close), target);
        if (outcome) return *outcome ? std::vector{**outcome} : std::vector<Order>();
        error = outcome.error();
        id = account.next_id.take();
    }
    books_.log.add(Rejection{id, symbol, error, OrderKind::market});
    return {};
}

std::vector<Order> PaperWallet::settle_pending() {
    struct Settled {
        Turn turn;
        Units target;
    };
    // Every target is fixed before the first fill.
    const double equity = books_.account.equity();
    std::vector<Settled> queue;
    for (const auto& [symbol, order] : books_.account.pending) {
        const double position = books_.account.position(symbol);
        const std::optional<double> close = price(symbol);
        const double target = close ? books_.target_of(order, symbol, *close, equity) : position;
        queue.push_back({{target > position, order.id()}, {symbol, target}});
    }
    std::ranges::stable_sort(queue, {}, &Settled::turn);

    std::vector<Order> filled;
    for (const Settled& order : queue) {
        std::ranges::copy(settle_position(order.target.symbol, order.target.units), std::back_inserter(filled));
    }
    return filled;
}

std::vector<Order> PaperWallet::flatten() {
    std::vector<Order> filled;
    for (const Symbol& symbol : books_.account.closing_order()) {
        std::ranges::copy(settle_position(symbol, 0.0), std::back_inserter(filled));
    }
    books_.account.drop_all_orders();
    return filled;
}

}  // namespace torvex
