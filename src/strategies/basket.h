// A strategy that holds the best and the worst of many symbols. On the bars of its gate it scores all of them,
// selects those to hold, opens what is new and closes what has dropped out; what it holds on the right side
// already stays as it is. So does what has no bar then: it keeps its place. Where nothing has one, the choice waits.
#pragma once

#include "indicators/every.h"
#include "runtime/over.h"
#include "strategies/members.h"
#include "strategies/selection.h"
#include "strategies/strategy_of.h"

namespace torvex {

// The selection says when a symbol is entered and left, so of its rules only the levels and the size count.
struct BasketRules : TradeRules {
    Source score = constant_source(0.0);

    BasketRules() { sizing = constant_source(0.0); }
};

class Basket final : public StrategyOf<Basket> {
public:
    struct Member : BasketRules {
        using Rules = BasketRules;
        Member(BasketRules rules, const Scope& scope)
            : BasketRules(std::move(rules)), position(scope.position) {
            go_by(*this, {scope.symbol});
        }

        Joint<Position> position;
        const Candle* candle = nullptr;  // of the symbol, while a bar is taken in

        // Whether the bar tells what to make of the symbol.
        bool is_judged() const { return has_symbol && has_bar && !lacks_bar(score->value()); }
        // The side on which it is held, and stays until there is such a bar.
        std::optional<Side> kept_side() const;

        static constexpr auto fields() {
            return std::tuple_cat(
                read(),
                std::tuple{part_as_built("score", &Member::score), part_as_built("size", &Member::sizing)},
                levels(part_as_built), std::tuple{part_as_built("position", &Member::position)});
        }
        static constexpr auto unused() { return signals(); }
    };

    struct Setup {
        Members<Member>::Make rules;
        Selection selection = Selection::nothing();
        Universe universe = Universe::floating();
        Signal rebalance = over<Snapshot>(make_operator(Every(1)));
        bool balances_sides = true;  // the larger side is scaled down to the smaller one
    };

    Basket(Joint<Book> book, Setup setup);

    bool update(const Snapshot& bar) override;
    void trade(Wallet& account) override;
    bool is_ready() const override;
    bool trades(const Symbol& symbol) const override { return members_.find(symbol); }
    void on_fill(const Fill& fill) override;
    SeriesSet traded() const { return members_.traded(); }

    static constexpr std::string_view kind = "basket";
    static constexpr auto fields() {
        return std::tuple{part_as_built("book", &Basket::book_),
                          part_as_built("rebalance", &Basket::rebalance_),
                          part_as_built("is_due", &Basket::is_due_), bare_part("symbols", &Basket::members_)};
    }

private:
    struct Pick;
    std::vector<Pick> picks();
    void balance(std::vector<Pick>& picks) const;
    void choose(Wallet& account);
    bool is_due();
    void hold(Wallet& account, const Pick& pick) const;

    Signal rebalance_;
    bool has_gate_bar_ = true;  // one that counts for the rules of a symbol, or for the gate itself
    Selection selection_;
    bool balances_sides_;
    Members<Member> members_;
    std::optional<bool> is_due_;  // a choice that waits for a bar of any symbol
    SymbolBars symbol_bars_;
};

}  // namespace torvex
