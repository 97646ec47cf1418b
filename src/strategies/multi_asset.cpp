#include "strategies/multi_asset.h"

namespace torvex {

MultiAsset::MultiAsset(Joint<Book> book, Members<Member>::Make rules, Universe universe, Signal rebalance)
    : StrategyOf(book),
      rebalance_(std::move(rebalance)),
      members_(std::move(rules), std::move(universe), std::move(book)) {}

void MultiAsset::update(const Snapshot& bar) {
    members_.meet(bar, "MultiAssetStrategy");
    const std::span<const SymbolBar> bars = symbol_bars_.of(bar);
    for (const auto& [symbol, candle] : bars) {
        if (Member* member = members_.find(symbol)) member->position->update(candle);
    }
    members_.each([&](const Symbol&, Member& member) {
        each_chain(member, [&](const auto& chain) { chain->update(bar); });
        member.bars_seen.count = saturating_add(member.bars_seen.count, 1);
    });
    book_->update(bars);
    rebalance_->update(bar);
}

void MultiAsset::trade(Wallet& account) {
    const bool is_due = holds(rebalance_);
    members_.each([&](const Symbol& symbol, const Member& member) {
        if (!member.is_ready()) return;
        member.trade(account, symbol, *member.position, is_due || forced_.covers(symbol));
    });
}

bool MultiAsset::is_ready() const {
    return members_.are_ready([](const Member& member) { return member.is_ready(); });
}

void MultiAsset::on_fill(const Fill& fill) {
    if (Member* member = members_.find(fill.symbol)) member->position->apply(fill);
    book_->apply(fill);
}

}  // namespace torvex
