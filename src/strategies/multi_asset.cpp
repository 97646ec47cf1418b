#include "strategies/multi_asset.h"

namespace torvex {

MultiAsset::MultiAsset(Joint<Book> book, Members<TradedSymbol>::Make rules, Universe universe, Signal rebalance)
    : ManySymbols(std::move(book), std::move(rules), std::move(universe), std::move(rebalance)) {}

void MultiAsset::trade(Wallet& account) {
    const bool fires = this->fires();
    members_.each([&](const Symbol& symbol, TradedSymbol& member) {
        if (!member.patience.is_over()) return;
        const bool rebalances = member.resize(*member.position, fires) || forced_.covers(symbol);
        if (!member.has_symbol && !member.has_bar && !rebalances) return;
        member.trade(account, symbol, *member.position, rebalances);
    });
}

bool MultiAsset::is_ready() const {
    return members_.are_ready([](const TradedSymbol& member) { return member.patience.is_over(); });
}

}  // namespace torvex
