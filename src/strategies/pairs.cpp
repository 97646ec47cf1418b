#include "strategies/pairs.h"

#include "base/text.h"
#include "wallet/fitting.h"
#include "wallet/opening.h"

namespace torvex {

Pairs::Pairs(Scope left, Scope right, Source spread, TradeRules rules, Signal rebalance)
    : StrategyOf(std::move(left.book)),
      TradeRules(std::move(rules)),
      left_(left.symbol),
      right_(right.symbol),
      spread_(std::move(spread)),
      rebalance_(std::move(rebalance)),
      left_position_(std::move(left.position)),
      right_position_(std::move(right.position)),
      patience_(patience_of(static_cast<const TradeRules&>(*this))) {
    const SeriesSet own = spread_->shape().series;
    const auto has_level = [this](Side side) { return on(side).stop || on(side).target; };
    if (std::ranges::none_of(kSides, has_level)) spread_ = constant_source(0.0);  // nobody reads it
    // Rules over the days of one leg are not asked by the hours of the other.
    SeriesSet read;
    each_chain(*this, [&](const auto& chain) { read |= chain->shape().series; });
    for (const auto& [leg, other] : {std::tie(left_, right_), std::tie(right_, left_)}) {
        const SeriesSet beside = read.prices_beside(other, leg);
        series |= beside.is_none() ? own.prices_of(leg) : beside;
    }
    go_by(*this, {left_, right_});
}

Status Pairs::check_legs(const Symbol& left, const Symbol& right) {
    if (left != right) return {};
    return refuse(
        fill("`left` and `right` are both `{}`: a pair trades the spread between two symbols", left.str()));
}

bool Pairs::update(const BarsAhead& bars) {
    const Snapshot& bar = bars.now();
    std::vector<SymbolBar>& legs = symbol_bars_;
    legs.clear();
    for (auto& [symbol, position] : {std::tie(left_, left_position_), std::tie(right_, right_position_)}) {
        const Candle* candle = bar.bar_of(symbol);
        if (!candle) continue;
        position->update(*candle);
        legs.push_back({symbol, *candle});
    }
    if (legs.size() == 2) alone_.reset();
    if (legs.size() == 1) alone_ = legs.front().symbol == left_ ? Side::buy : Side::sell;
    const bool has_leg = !legs.empty() || has_late_price(left_, bar) || has_late_price(right_, bar);
    has_opened = legs.size() < 2 && has_open_leg(bars);
    if (!look_at(bar, has_leg)) return false;
    book_->update(legs, has_bar, has_symbol);
    follow(*this, bars);
    if (has_bar) patience_.take(bar);
    return true;
}

// Whether a signal or a level ends a spread.
bool Pairs::is_to_close(Side spread) const {
    const SideRules& rules = on(spread);
    if (say(rules.exit)) return true;
    if (!has_bar) return false;
    const MaybeReal now = spread_.value(), stop = value_of(rules.stop), target = value_of(rules.target);
    if (!now) return false;
    const auto gained = [&](double from, double to) { return toward(spread, to) >= toward(spread, from); };
    return (stop && gained(*now, *stop)) || (target && gained(*target, *now));
}

void Pairs::hold(Wallet& account, Side spread, double size, bool is_forced) const {
    const auto most = [&](const Symbol& leg) {
        return account.ceiling(leg, Size::value_fraction(0.5 * size)).multiple;
    };
    size *= part_carried(std::fabs(size) * account.deployment(), std::fmin(most(left_), most(right_)));
    const auto set = [&](const Symbol& symbol, Side side) {
        return (is_forced && !forced_.covers(symbol)) ||
               account.set(symbol, side, Size::value_fraction(0.5 * size)).has_value();
    };
    const bool has_left = set(left_, spread), has_right = set(right_, other(spread));
    if (has_left && has_right) return;
    // Half a pair is a bet that nobody has asked for. Nothing has been traded yet.
    stay_out(account, left_, spread);
    stay_out(account, right_, other(spread));
}

// The spread whose legs are both still to be opened.
std::optional<Side> Pairs::awaited(const Wallet& account) const {
    const auto is_to_open = [&](const Symbol& leg, const Position& position, Side side) {
        return !position.is_on(side) && toward(side, account.awaited(leg).units) > 0.0;
    };
    for (const Side spread : kSides) {
        const bool has_left = is_to_open(left_, *left_position_, spread);
        if (has_left && is_to_open(right_, *right_position_, other(spread))) return spread;
    }
    return {};
}

// Whether a leg that the current bar lacks has opened its next.
bool Pairs::has_open_leg(const BarsAhead& bars) const {
    const auto has_opened = [&](const Symbol& leg) {
        return !bars.now().bar_of(leg) && bars.has_opened(leg, series);
    };
    return has_opened(left_) || has_opened(right_);
}

// The other leg may rest for days, have no price on this bar, or be gone for good. So both are opened on one bar, unless they
// come by turns, as from two exchanges: then they never have one. Where a leg has days and the other one weeks, the week opens
// with the first of its days, and is told after the last.
void Pairs::open(const BarsAhead& bars, Wallet& account) {
    if (!may_await_) return;
    const Snapshot& bar = bars.now();
    const Candle *left = bar.bar_of(left_), *right = bar.bar_of(right_);
    const auto can_fill = [](const Candle* leg) { return leg && is_price(opening(*leg)); };
    const bool can_both = can_fill(left) && can_fill(right);
    if (can_both && !waits_) may_await_ = false;
    if (!may_await_ || !(left || right)) return;
    const std::optional<Side> spread = awaited(account);
    const bool take_turns = !(left && right) && alone_ == (left ? Side::sell : Side::buy);
    if (!spread && !waits_) return;
    if (spread && (can_both || take_turns || has_open_leg(bars))) return waits_.reset();
    if (spread) waits_ = spread;
    if (left) account.cancel_market(left_);
    if (right) account.cancel_market(right_);
}

void Pairs::trade(Wallet& account) {
    if (must_wait([this](Side spread) { return is_to_close(spread); })) return;
    const MaybeReal size = sizing.value();
    if (!size) return;
    const std::optional<Said> late = std::exchange(unheard, {});
    std::optional<Side> wanted = std::exchange(waits_, std::nullopt);
    bool has_waited = wanted.has_value();
    const bool lacks_leg = std::exchange(lacks_leg_, {}).has_value();
    const auto close_both = [&] {
        account.close(left_);
        account.close(right_);
        left_position_->leave();
        right_position_->leave();
    };
    // A leg without its sibling still says which spread it belongs to; two on one side belong to both.
    for (const Side spread : kSides) {
        const bool has_leg = left_position_->is_on(spread) || right_position_->is_on(other(spread));
        if (!(late ? late->leaves(spread) : is_to_close(spread))) continue;
        if (!has_leg) {
            stay_out(account, left_, spread);
            stay_out(account, right_, other(spread));
            if (wanted == spread) wanted.reset();
            continue;
        }
        return close_both();
    }

    for (const Side spread : kSides) {
        if (!(late ? late->enters(spread) : say(on(spread).enter))) continue;
        wanted = spread;
        has_waited = false;
        if (!is_held(spread)) break;
        stay_in(account, left_, *left_position_);
        stay_in(account, right_, *right_position_);
        wanted.reset();
    }
    if (wanted) {
        may_await_ = true;
        hold(account, *wanted, *size, false);
        left_position_->end();
        right_position_->end();
        if (has_waited) waits_ = wanted;
        return;
    }
    if (left_position_->is_ending || right_position_->is_ending) return;
    const bool is_half = lacks_leg && is_flat(left_position_->size) != is_flat(right_position_->size);
    if (is_half || left_position_->is_left_over || right_position_->is_left_over) {
        return close_both();
    }
    const bool is_due = say(rebalance_);
    for (const Side spread : kSides) {
        if (is_held(spread) && (is_due || forced_.is_set())) hold(account, spread, *size, !is_due);
    }
}

std::size_t Pairs::quiet_bars() const {
    const Position &left = *left_position_, &right = *right_position_;
    const bool is_whole = left.is_long() == right.is_short() && left.is_short() == right.is_long();
    return is_ready() && is_whole && !waits_ && !guard(left)
               ? rebalance_.bars_until_one_holds(TradeRules::quiet_bars(left))
               : 0;
}

// A paper account refuses only what its owner can't carry, and trades the other leg all the same.
void Pairs::on_reject(const Rejection& rejection) {
    if (rejection.error != WalletError::venue_failure || !trades(rejection.symbol)) return;
    lacks_leg_ = true;
    (rejection.symbol == left_ ? left_position_ : right_position_)->on_reject(rejection);
}

void Pairs::on_fill(const Fill& fill) {
    if (fill.symbol != left_ && fill.symbol != right_) return;
    (fill.symbol == left_ ? left_position_ : right_position_)->apply(fill);
    book_->apply(fill);
}

void describe(const Pairs& pair, const Source& rule, RuleFacts& facts) {
    describe(static_cast<const TradeRules&>(pair), rule, facts);
    facts.left = &pair.left();
    facts.right = &pair.right();
}

}  // namespace torvex
