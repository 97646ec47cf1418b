#include <algorithm>

#include "wallet/paper/fills.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

std::vector<Fill> PaperWallet::settle_position(const Symbol& symbol, double target) {
    Account& account = desk_.account;
    desk_.drop_orders_of(symbol);
    OrderId id = account.next_id.take();

    WalletError error = WalletError::no_price;
    if (account.bars.find(symbol)) {
        const double beside = desk_.aside ? desk_.aside->units(symbol) : 0.0;
        const Execution order{symbol, OrderKind::market, id, account.price(symbol), beside + target, beside};
        const auto outcome = fill_at(desk_, order, rest_beside(account, order, Mark::close), order.target);
        if (outcome) return *outcome ? std::vector{**outcome} : std::vector<Fill>();
        error = outcome.error();
        id = account.next_id.take();
    }
    desk_.log.add(Rejection{id, symbol, error, OrderKind::market});
    return {};
}

std::vector<Fill> PaperWallet::settle_pending() {
    struct Settled {
        Turn turn;
        Units target;
    };
    // Every target is fixed before the first fill.
    const double equity = desk_.equity();
    std::vector<Settled> queue;
    for (const auto& [symbol, order] : desk_.account.pending) {
        if (desk_.is_aside(order.id())) continue;
        const double position = desk_.account.position(symbol);
        const std::optional<double> close = price(symbol);
        const double target = close ? desk_.target_of(order, symbol, *close, equity) : position;
        const double beside = desk_.beside(symbol, order.id(), order.holdings());
        queue.push_back({{target > position, order.id()}, {symbol, target - beside}});
    }
    std::ranges::stable_sort(queue, {}, &Settled::turn);

    std::vector<Fill> filled;
    for (const Settled& order : queue) {
        std::ranges::copy(settle_position(order.target.symbol, order.target.units), std::back_inserter(filled));
    }
    return filled;
}

std::vector<Fill> PaperWallet::flatten() {
    std::vector<Fill> filled;
    for (const Symbol& symbol : desk_.account.closing_order(desk_.own_positions())) {
        std::ranges::copy(settle_position(symbol, 0.0), std::back_inserter(filled));
    }
    desk_.drop_all_orders();
    return filled;
}

}  // namespace torvex
