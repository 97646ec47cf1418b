#include "strategies/single_asset.h"

namespace torvex {

SingleAsset::SingleAsset(Symbol symbol, SingleAssetRules rules, Joint<Book> book, Joint<Position> position)
    : StrategyOf(std::move(book)),
      SingleAssetRules(std::move(rules)),
      symbol_(std::move(symbol)),
      position_(std::move(position)),
      warm_up_(torvex::stable_bars(static_cast<const TradeRules&>(*this))) {}

void SingleAsset::update(const Snapshot& bar) {
    if (const Candle* candle = bar.bar_of(symbol_)) {
        position_->update(*candle);
        book_->update(symbol_, *candle);
    } else {
        book_->update({});
    }
    each_chain(*this, [&](const auto& chain) { chain->update(bar); });
    bars_seen_ = saturating_add(bars_seen_, 1);
}

void SingleAsset::trade(Wallet& account) {
    TradeRules::trade(account, symbol_, *position_, holds(rebalance) || forced_.covers(symbol_));
}

void SingleAsset::on_fill(const Fill& fill) {
    if (fill.symbol != symbol_) return;
    position_->apply(fill);
    book_->apply(fill);
}

}  // namespace torvex
