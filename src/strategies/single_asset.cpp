#include "strategies/single_asset.h"

namespace torvex {

SingleAsset::SingleAsset(Symbol symbol, SingleAssetRules rules, Joint<Book> book, Joint<Position> position)
    : StrategyOf(std::move(book)),
      SingleAssetRules(std::move(rules)),
      symbol_(std::move(symbol)),
      position_(std::move(position)),
      patience_(patience_of(static_cast<const TradeRules&>(*this))) {
    go_by(*this, {symbol_});
}

bool SingleAsset::update(const BarsAhead& bars) {
    const Snapshot& bar = bars.now();
    const Candle* candle = bar.bar_of(symbol_);
    if (!look_at(bar, candle)) return false;
    if (candle) {
        position_->update(*candle);
        book_->update(symbol_, *candle, has_bar);
    } else {
        book_->update({});
    }
    follow(*this, bars);
    if (has_bar) patience_.take(bar);
    return true;
}

void SingleAsset::pass(BarsAhead quiet) {
    const std::size_t count = quiet.size();
    if (!has_symbol || !has_bar || count > kSlice) return Strategy::pass(quiet);
    bool are_known = true;
    each_chain(*this, [&](const auto& rule) { are_known = are_known && rule.knows(count); });
    double closes[kSlice];
    for (std::size_t i = 0; i < count; ++i) {
        const Candle& candle = *quiet[i].bar_of(symbol_);
        position_->update(candle);
        closes[i] = candle.close;
        patience_.take(quiet[i]);
        if (are_known) continue;
        book_->pass(symbol_, std::span(closes).subspan(i, 1));
        each_chain(*this, [&, bars = quiet.from(i)](auto& rule) { rule.update(bars); });
    }
    if (!are_known) return;
    each_chain(*this, [&](auto& rule) { rule.pass(count); });
    book_->pass(symbol_, std::span(closes).first(count));
}

void SingleAsset::trade(Wallet& account) {
    const bool rebalances = resize(*position_, say(rebalance)) || forced_.covers(symbol_);
    TradeRules::trade(account, symbol_, *position_, rebalances);
}

void SingleAsset::on_fill(const Fill& fill) {
    if (fill.symbol != symbol_) return;
    position_->apply(fill);
    book_->apply(fill);
}

}  // namespace torvex
