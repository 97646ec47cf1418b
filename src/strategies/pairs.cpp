#include "strategies/pairs.h"

#include "indicators/pair_spread.h"

namespace torvex {

Pairs::Pairs(Scope left, Scope right, PairsRules rules, Signal rebalance)
    : StrategyOf(std::move(left.book)),
      PairsRules(std::move(rules)),
      left_(left.symbol),
      right_(right.symbol),
      spread_(pair_spread(left_, right_)),
      rebalance_(std::move(rebalance)),
      left_position_(std::move(left.position)),
      right_position_(std::move(right.position)),
      warm_up_(stable_bars(static_cast<const PairsRules&>(*this))) {}

void Pairs::update(const Snapshot& bar) {
    std::vector<SymbolBar>& legs = symbol_bars_;
    legs.clear();
    for (auto& [symbol, position] : {std::tie(left_, left_position_), std::tie(right_, right_position_)}) {
        const Candle* candle = bar.bar_of(symbol);
        if (!candle) continue;
        position->update(*candle);
        legs.push_back({symbol, *candle});
    }
    book_->update(legs);
    each_chain(*this, [&](const auto& chain) { chain->update(bar); });
    bars_seen_ = saturating_add(bars_seen_, 1);
}

// Whether a signal or a level ends a spread of this direction.
bool Pairs::is_to_close(int direction) const {
    if (holds(direction > 0 ? long_exit : short_exit)) return true;
    const MaybeReal spread = spread_->value();
    if (!spread) return false;
    const MaybeReal stop = value_of(direction > 0 ? long_stop : short_stop),
                    target = value_of(direction > 0 ? long_target : short_target);
    const auto gained = [&](double from, double to) { return direction > 0 ? to >= from : to <= from; };
    return (stop && gained(*spread, *stop)) || (target && gained(*target, *spread));
}

void Pairs::hold(Wallet& account, int direction, double size, bool is_forced) const {
    const auto set = [&](const Symbol& symbol, bool buys) {
        if (is_forced && !forced_.covers(symbol)) return;
        account.set(symbol, buys ? Side::buy : Side::sell, Size::value_fraction(0.5 * size));
    };
    set(left_, direction > 0);
    set(right_, direction < 0);
}

void Pairs::trade(Wallet& account) {
    const MaybeReal size = sizing->value();
    if (!size) return;
    const auto end_positions = [&] {
        left_position_->end();
        right_position_->end();
    };
    // A leg without its sibling still says which spread it belongs to; two on one side belong to both.
    const bool has_long = left_position_->is_long() || right_position_->is_short();
    const bool has_short = left_position_->is_short() || right_position_->is_long();
    if ((has_long && is_to_close(1)) || (has_short && is_to_close(-1))) {
        account.close(left_);
        account.close(right_);
        end_positions();
        return;
    }

    const bool is_long = left_position_->is_long() && right_position_->is_short();
    const bool is_short = left_position_->is_short() && right_position_->is_long();
    if (holds(long_enter) && !is_long) {
        hold(account, 1, *size, false);
        end_positions();
    } else if (holds(short_enter) && !is_short) {
        hold(account, -1, *size, false);
        end_positions();
    } else if ((is_long || is_short) && !left_position_->is_ending && !right_position_->is_ending) {
        const bool is_due = holds(rebalance_);
        if (is_due || forced_.is_set()) hold(account, is_long ? 1 : -1, *size, !is_due);
    }
}

void Pairs::on_fill(const Fill& fill) {
    if (fill.symbol != left_ && fill.symbol != right_) return;
    (fill.symbol == left_ ? left_position_ : right_position_)->apply(fill);
    book_->apply(fill);
}

}  // namespace torvex
