#include <algorithm>

#include "wallet/paper/fills.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex {

// A position that stays open stays guarded.
void PaperWallet::settle(const Symbol& symbol, OrderId id, double target, std::vector<Fill>& filled) {
    Account& account = desk_.account;
    account.drop_entries(symbol, desk_.is_own());
    std::expected<bool, WalletError> outcome = std::unexpected(WalletError::no_price);
    if (account.bars.find(symbol)) {
        Exposure exposure(account, Mark::close);
        const double close = account.closing_price(symbol), held = desk_.own(symbol);
        outcome =
            fill_at(desk_, {symbol, OrderKind::market, id, close, held, target}, exposure, target, filled);
        if (!outcome) id = account.next_id.take();
    }
    if (!outcome) desk_.log.add(Rejection{id, symbol, outcome.error(), OrderKind::market});
    if (desk_.own(symbol) == 0.0) account.drop_orders(symbol, desk_.is_own());
}

std::vector<Fill> PaperWallet::settle_position(const Symbol& symbol, double target) {
    std::vector<Fill> filled;
    settle(symbol, desk_.account.next_id.take(), target, filled);
    return filled;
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
        if (desk_.is_users(order.id())) continue;
        const double held = desk_.held(symbol, order.id(), order.holdings());
        const std::optional<double> close = price(symbol);
        const double target = close ? desk_.target_of(order, held, *close, equity) : held;
        queue.push_back({{held, target, order.id()}, {symbol, desk_.own(symbol) - held + target}});
    }
    std::ranges::stable_sort(queue, {}, &Settled::turn);

    std::vector<Fill> filled;
    for (const auto& [turn, target] : queue) settle(target.symbol, turn.id, target.units, filled);
    return filled;
}

std::vector<Fill> PaperWallet::flatten() {
    std::vector<Fill> filled;
    for (const Symbol& symbol : desk_.account.closing_order(desk_.own_positions())) {
        settle(symbol, desk_.account.next_id.take(), 0.0, filled);
    }
    desk_.account.drop_orders(desk_.is_own());
    return filled;
}

}  // namespace torvex
