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

void SingleAsset::pass(const BarsAhead& quiet) {
    const std::span<const Candle> candles = quiet.candles_of(symbol_);
    if (!has_bar || candles.empty()) return Strategy::pass(quiet);
    bool are_known = true;
    each_chain(*this, [&](const auto& rule) { are_known = are_known && rule.knows(quiet.size()); });
    const std::size_t step = are_known ? quiet.size() : 1;
    for (std::size_t i = 0; i < quiet.size(); i += step) {
        position_->pass(candles.subspan(i, step));
        book_->pass(symbol_, candles.subspan(i, step));
        each_chain(*this,
                   [&, bars = quiet.from(i)](auto& rule) { are_known ? rule.pass(step) : rule.update(bars); });
    }
    patience_.take(quiet);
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
