// A strategy that holds the best and the worst of many symbols. On the bars of its gate it scores all of them,
// selects those to hold, opens what is new and closes what has dropped out; what it holds on the right side
// already stays as it is. So does what has no bar then: it keeps its place, though it may only wait for that bar with an
// order. Where nothing has one, the choice waits.
#pragma once

#include "indicators/every.h"
#include "runtime/over.h"
#include "strategies/many_symbols.h"
#include "strategies/patience.h"
#include "strategies/selection.h"

namespace torvex {

// The selection says when a symbol is entered and left, so of its rules only the levels and the size count.
struct BasketRules : TradeRules {
    Source score = constant_source(0.0);

    BasketRules() { sizing = constant_source(0.0); }
};

struct ScoredSymbol : MemberOf<BasketRules> {
    ScoredSymbol(BasketRules rules, const Scope& scope)
        : MemberOf(std::move(rules), scope), patience{patience_of(*this)} {}

    // From the last bar of the basket. By that it chooses if it is told to on a bar of strangers.
    bool has_judgement = true;

    // Older states don't tell how long a symbol was known. What they hold is not to be sold for that.
    struct Wait : Patience {
        Status load(const Json& saved) { return saved.is_null() ? end(), Status() : Patience::load(saved); }
    } patience;

    void take(const BarsAhead& bars) {
        has_judgement = has_symbol && has_bar;
        if (candle) position->update(*candle);
        follow(*this, bars);
        if (has_bar) patience.take(bars.now());
    }

    // Whether that bar tells what to make of the symbol.
    bool is_judged() const { return has_judgement && !lacks_bar(score.value()); }
    // Once its rules are stable: its stop must be able to guard what the score chooses.
    MaybeReal known_score() const { return patience.is_over() ? score.value() : MaybeReal(); }

    static constexpr auto fields() {
        return std::tuple_cat(read(),
                              std::tuple{part_as_built("score", &ScoredSymbol::score),
                                         part_as_built("size", &ScoredSymbol::sizing)},
                              levels(part_as_built),
                              std::tuple{part_as_built("position", &ScoredSymbol::position),
                                         part("bars_seen", &ScoredSymbol::patience)});
    }
    static constexpr auto unused() { return signals(); }
};

class Basket final : public ManySymbols<Basket, ScoredSymbol> {
public:
    struct Setup {
        Members<ScoredSymbol>::Make rules;
        Selection selection = Selection::nothing();
        Universe universe = Universe::floating();
        Signal rebalance = over<Snapshot>(make_operator(Every(1)));
        bool balances_sides = true;  // the larger side is scaled down to the smaller one
    };

    Basket(Joint<Book> book, Setup setup);

    void trade(Wallet& account) override;
    std::size_t quiet_bars() const override;
    bool guards() const override;
    bool is_ready() const override;

    // What it wanted to hold together, times what the account could carry: on average, since it was built.
    double asked() const { return asked_.count ? asked_.sum / static_cast<double>(asked_.count) : 0.0; }

    static constexpr std::string_view kind = "basket", name = "BasketStrategy";
    static constexpr auto fields() {
        return std::tuple{part_as_built("book", &Basket::book_),
                          part_as_built("rebalance", &Basket::rebalance_),
                          part_as_built("is_due", &Basket::is_due_), bare_part("symbols", &Basket::members_)};
    }

private:
    struct Pick;
    std::vector<Pick> picks(const Wallet& account) const;
    void balance(std::vector<Pick>& picks) const;
    void fit(std::vector<Pick>& picks, const Wallet& account);
    void choose(Wallet& account);
    void hold(Wallet& account, const Pick& pick) const;

    Selection selection_;
    bool balances_sides_;
    std::optional<bool> is_due_;  // a choice that waits for a bar of any symbol
    Takings asked_;
};

void describe(const Basket& basket, const Signal& gate, RuleFacts& facts);

}  // namespace torvex
