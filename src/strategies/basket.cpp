#include "strategies/basket.h"

#include <cmath>
#include <limits>

#include "wallet/fitting.h"
#include "wallet/marked_sum.h"

namespace torvex {

// What is to be held of a symbol.
struct Basket::Pick {
    const Symbol* symbol;
    const ScoredSymbol* member;
    bool is_judged;              // by a bar that tells what to make of the symbol
    double held;                 // signed units, with those of an order that waits for a bar of the symbol
    std::optional<Side> side{};  // none: nothing
    double scale = 1.0;          // of the member's size

    bool is_on(Side side) const { return toward(side, held) > kFlat; }
    // What has no bar that tells of it stays where it is, or will be.
    std::optional<Side> kept_side() const {
        if (is_judged || is_flat(held)) return {};
        return held > 0.0 ? Side::buy : Side::sell;
    }
};

Basket::Basket(Joint<Book> book, Setup setup)
    : ManySymbols(std::move(book), std::move(setup.rules), std::move(setup.universe),
                  std::move(setup.rebalance)),
      selection_(std::move(setup.selection)),
      balances_sides_(setup.balances_sides) {}

bool Basket::is_ready() const {
    return members_.are_ready([](const ScoredSymbol& member) {
        return member.patience.is_over() && member.score.value() && member.sizing.value();
    });
}

// All members, with the sides that the selection gives to those that have a score. What keeps its place has the best.
std::vector<Basket::Pick> Basket::picks(const Wallet& account) const {
    std::vector<Pick> picks;
    std::vector<std::size_t> scored;
    std::vector<double> scores;
    picks.reserve(members_.size());
    scored.reserve(members_.size());
    scores.reserve(members_.size());
    members_.each([&](const Symbol& symbol, const ScoredSymbol& member) {
        const bool is_judged = member.is_judged();
        const double held = is_judged ? member.position->size : account.awaited(symbol).units;
        const std::optional<Side> kept = picks.emplace_back(&symbol, &member, is_judged, held).kept_side();
        const MaybeReal score = kept        ? toward(*kept, std::numeric_limits<double>::infinity())
                                : is_judged ? member.known_score()
                                            : MaybeReal();
        if (score) {
            scored.push_back(picks.size() - 1);
            scores.push_back(*score);
        }
    });
    const Selection::Sides sides = selection_.select(scores);
    const auto give = [&](const std::vector<std::size_t>& places, Side side) {
        for (const std::size_t place : places) {
            // A score that is no number can be selected where there are too few others, but it says nothing.
            if (!std::isnan(scores[place])) picks[scored[place]].side = side;
        }
    };
    give(sides.shorts, Side::sell);
    give(sides.longs, Side::buy);  // which wins over the other
    for (Pick& pick : picks) {
        if (const std::optional<Side> kept = pick.kept_side()) pick.side = kept;
    }
    return picks;
}

void Basket::balance(std::vector<Pick>& picks) const {
    const auto sum_of = [&](Side side) {
        const auto size = [&](const Pick& pick) {
            return pick.side == side ? pick.member->sizing.value().value_or(0.0) : 0.0;
        };
        return marked_sum(0.0, picks | std::views::transform(size));
    };
    const double longs = sum_of(Side::buy), shorts = sum_of(Side::sell);
    if (!(longs > 0.0 && shorts > 0.0)) return;
    const double smaller = std::fmin(longs, shorts);
    for (Pick& pick : picks) {
        if (pick.side) pick.scale = smaller / (*pick.side == Side::buy ? longs : shorts);
    }
}

// What the account can't carry together is cut alike, as if all sizes were smaller. New orders may have to share less than
// their part: what is held has grown since it was bought.
void Basket::fit(std::vector<Pick>& picks, const Wallet& account) {
    const double equity = account.equity();
    double asked = 0.0, held = 0.0, ordered = 0.0, most = std::numeric_limits<double>::infinity();
    for (const Pick& pick : picks) {
        if (!pick.side || (*pick.side == Side::sell && !account.can_short())) continue;
        const double wanted = pick.member->sizing.value().value_or(0.0),
                     size = std::fabs(wanted * pick.scale) * account.deployment();
        if (!std::isfinite(size)) continue;
        asked += size;
        most = std::fmin(most, account.ceiling(*pick.symbol, Size::value_fraction(size)).multiple);
        if (pick.is_on(*pick.side)) {
            held += std::fabs(pick.held) * account.price(*pick.symbol).value_or(0.0) / equity;
        } else {
            ordered += size;
        }
    }
    if (asked > 0.0) asked_.add(asked / most);
    const double part = std::fmin(part_carried(asked, most), part_carried(ordered, most - held));
    if (part == 1.0) return;
    for (Pick& pick : picks) pick.scale *= part;
}

void Basket::hold(Wallet& account, const Pick& pick) const {
    const auto& [symbol, member, is_judged, held, side, scale] = pick;
    if (!is_judged) return;
    Position& position = *member->position;
    if (!side) {
        if (is_flat(held)) {
            // The order for it may still wait for a venue that can't be reached.
            if (!is_flat(account.awaited(*symbol).units)) account.cancel_market(*symbol);
            return;
        }
        account.close(*symbol);
        account.cancel_protective(*symbol);
        return position.leave();
    }
    if (pick.is_on(*side)) return position.is_left_over.reset();
    const MaybeReal size = member->sizing.value();
    if (!size) return;
    account.set(*symbol, *side, Size::value_fraction(*size * scale));
    account.cancel_protective(*symbol);
    position.end();
}

void Basket::choose(Wallet& account) {
    const bool is_due = std::exchange(is_due_, {}) || fires();
    if (!is_due && !forced_.is_set()) return;
    std::vector<Pick> picks = this->picks(account);
    if (std::ranges::none_of(picks, &Pick::is_judged)) return void(is_due_ = true);
    if (balances_sides_) balance(picks);
    fit(picks, account);
    for (const Pick& pick : picks) {
        if (is_due || forced_.covers(*pick.symbol)) hold(account, pick);
    }
}

void Basket::trade(Wallet& account) {
    choose(account);
    members_.each([&](const Symbol& symbol, const ScoredSymbol& member) {
        if (!(member.has_symbol || member.has_bar) || member.has_opened || member.position->is_ending) return;
        if (member.position->is_left_over) {
            account.close(symbol);
            account.cancel_protective(symbol);
            return member.position->leave();
        }
        for (const Side side : kSides) {
            if (member.position->is_on(side)) protect(account, symbol, member.on(side));
        }
    });
}

bool Basket::guards() const {
    bool guards = false;
    members_.each([&](const Symbol&, const ScoredSymbol& member) { guards |= member.guard(*member.position); });
    return guards;
}

std::size_t Basket::quiet_bars() const {
    return is_due_ || !is_bar_of_rules() ? 0 : rebalance_.bars_until_one_holds(kSlice);
}

void describe(const Basket& basket, const Signal&, RuleFacts& facts) { facts.basket = &basket; }

}  // namespace torvex
