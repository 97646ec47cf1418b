#include "strategies/multi_asset.h"

namespace torvex {

MultiAsset::MultiAsset(Joint<Book> book, Members<Member>::Make rules, Universe universe, Signal rebalance)
    : StrategyOf(book),
      rebalance_(std::move(rebalance)),
      members_(std::move(rules), std::move(universe), std::move(book)) {}

bool MultiAsset::update(const Snapshot& bar) {
    members_.meet(bar, "MultiAssetStrategy");
    members_.each([](const Symbol&, Member& member) { member.has_symbol = false; });
    const std::span<const SymbolBar> bars = symbol_bars_.of(bar);
    for (const auto& [symbol, candle] : bars) {
        Member* member = members_.find(symbol);
        if (!member) continue;
        member->has_symbol = true;
        member->position->update(candle);
    }
    bool has_symbol = false;
    has_gate_bar_ = rebalance_->shape().series.is_any_in(bar);
    members_.each([&](const Symbol&, Member& member) {
        has_symbol |= member.has_symbol;
        has_gate_bar_ |= member.has_bar = member.series.is_any_in(bar);
        member.follow(member, bar);
        if (member.has_bar) member.patience.take(bar);
    });
    if (!has_symbol && !has_gate_bar_) return false;
    book_->update(bars);
    if (has_gate_bar_) rebalance_->update(bar);
    return true;
}

void MultiAsset::trade(Wallet& account) {
    const bool fires = has_gate_bar_ && holds(rebalance_);
    members_.each([&](const Symbol& symbol, const Member& member) {
        if (!member.patience.is_over()) return;
        const bool rebalances =
            member.resize(*member.position, fires, member.has_symbol) || forced_.covers(symbol);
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
