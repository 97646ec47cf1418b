#include "strategies/single_asset.h"

namespace torvex {
namespace {

// An order at a level that is no number is refused, and that is told of its own bar.
bool is_sound(const std::optional<Source>& level) {
    const MaybeReal price = value_of(level);
    return !price || std::isfinite(*price);
}

}  // namespace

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
    has_opened = !candle && bars.has_opened(symbol_, series);
    if (!look_at(bar, candle || has_late_price(symbol_, bar))) return false;
    if (candle) {
        position_->update(*candle);
        book_->update(symbol_, *candle, has_bar);
    } else {
        book_->update({}, has_bar, has_symbol);
    }
    follow(*this, bars);
    if (has_bar) patience_.take(bar);
    return true;
}

void SingleAsset::pass(const BarsAhead& quiet, const Candle& now) {
    position_->update(now);
    book_->pass(symbol_, {&now, 1});
    each_chain(*this, [&](auto& rule) { rule.update(quiet); });
}

void SingleAsset::pass(const BarsAhead& quiet) {
    if (quiet.empty()) return;
    const std::span<const Candle> candles = quiet.candles_of(symbol_);
    if (!has_bar || candles.empty()) return Strategy::pass(quiet);
    bool are_known = true;
    each_chain(*this, [&](const auto& rule) { are_known = are_known && rule.knows(quiet.size()); });
    if (are_known) {
        position_->pass(candles);
        book_->pass(symbol_, candles);
        each_chain(*this, [&](auto& rule) { rule.pass(quiet.size()); });
    } else {
        for (std::size_t i = 0; i < quiet.size(); ++i) pass(quiet.from(i), candles[i]);
    }
    patience_.take(quiet);
}

bool SingleAsset::pass_guarded(const BarsAhead& quiet, Wallet& account, std::vector<double>& worth) {
    const std::span<const Candle> candles = quiet.candles_of(symbol_);
    if (!has_bar || candles.empty() || !is_ready()) return Strategy::pass_guarded(quiet, account, worth);
    const SideRules& held = on(position_->is_long() ? Side::buy : Side::sell);
    const std::size_t told = worth.size();
    std::size_t passed = 0;
    bool is_to_trade = false;
    while (passed < quiet.size() && !is_to_trade) {
        const BarsAhead left = quiet.from(passed);
        account.add_worth_after(left.first(1), worth);
        if (worth.size() == told + passed) break;
        pass(left, candles[passed++]);
        is_to_trade =
            passed == quiet.size() || !sizing.value() || !is_sound(held.stop) || !is_sound(held.target);
        if (!is_to_trade) protect(account, symbol_, held);
    }
    patience_.take(quiet.first(passed));
    return is_to_trade;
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
