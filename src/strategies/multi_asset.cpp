#include "strategies/multi_asset.h"

namespace torvex {

MultiAsset::MultiAsset(Joint<Book> book, Members<Member>::Make rules, Universe universe, Signal rebalance)
    : StrategyOf(book),
      rebalance_(std::move(rebalance)),
      members_(std::move(rules), std::move(universe), std::move(book)) {}

bool MultiAsset::update(const Snapshot& bar) {
    members_.meet(bar, "MultiAssetStrategy");
    const std::span<const SymbolBar> bars = symbol_bars_.of(bar);
    const auto taken = members_.take(bar, bars, [&](Member& member) {
        if (member.candle) member.position->update(*member.candle);
        member.follow(member, bar);
        if (member.has_bar) member.patience.take(bar);
    });
    has_gate_bar_ = taken.counts || rebalance_->shape().series.is_any_in(bar);
    if (!taken.has_any && !has_gate_bar_) return false;
    book_->update(bars);
    if (has_gate_bar_) rebalance_->update(bar);
    return true;
}

void MultiAsset::trade(Wallet& account) {
    const bool fires = has_gate_bar_ && holds(rebalance_);
    members_.each([&](const Symbol& symbol, const Member& member) {
        if (!member.patience.is_over()) return;
        const bool rebalances = member.resize(*member.position, fires) || forced_.covers(symbol);
        if (!member.has_symbol && !member.has_bar && !rebalances) return;
        member.trade(account, symbol, *member.position, rebalances);
    });
}

bool MultiAsset::is_ready() const {
    return members_.are_ready([](const Member& member) { return member.patience.is_over(); });
}

void MultiAsset::on_fill(const Fill& fill) {
    if (Member* member = members_.find(fill.symbol)) member->position->apply(fill);
    book_->apply(fill);
}

}  // namespace torvex
