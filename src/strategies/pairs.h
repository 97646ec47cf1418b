// A strategy of the spread between two symbols. A long spread is long the left one and short the right one, a
// short spread the other way round; both legs are for half the size.
#pragma once

#include "snapshot/saved_symbol.h"
#include "strategies/patience.h"
#include "strategies/scope.h"
#include "strategies/strategy_of.h"

namespace torvex {

class Pairs final : public StrategyOf<Pairs>, public TradeRules {
public:
    using Rules = TradeRules;

    // The scopes have one book, and two symbols. The rules are about the spread, their levels too. The gate resizes
    // what is held.
    Pairs(Scope left, Scope right, Source spread, TradeRules rules, Signal rebalance = constant_signal(false));

    // Refuses a pair of one symbol, whose legs would replace each other's orders.
    static Status check_legs(const Symbol& left, const Symbol& right);

    bool update(const BarsAhead& bars) override;
    bool is_bar_of_rules() const override { return has_bar; }
    void trade(Wallet& account) override;
    void open(const BarsAhead& bars, Wallet& account) override;
    std::size_t quiet_bars() const override;
    bool is_ready() const override { return patience_.is_over(); }
    bool trades(const Symbol& symbol) const override { return symbol == left_ || symbol == right_; }
    Status load_state(const Json& saved) override {
        may_await_ = true;
        return StrategyOf::load_state(saved);
    }
    void on_fill(const Fill& fill) override;
    void on_reject(const Rejection& rejection) override;
    void stay(const Symbol& symbol) override {
        if (trades(symbol)) (symbol == left_ ? left_position_ : right_position_)->stay();
    }
    const SeriesSet& traded() const { return series; }
    const Symbol& left() const { return left_; }
    const Symbol& right() const { return right_; }

    static constexpr std::string_view kind = "pairs";
    static constexpr auto fields() {
        return std::tuple_cat(
            std::tuple{parameter("left", &Pairs::left_), parameter("right", &Pairs::right_)}, read(),
            signals("long_enter", "long_exit", "short_enter", "short_exit"),
            std::tuple{part("spread", &Pairs::spread_)}, levels(part), size(),
            std::tuple{part("rebalance", &Pairs::rebalance_), part("left_position", &Pairs::left_position_),
                       part("right_position", &Pairs::right_position_), part("book", &Pairs::book_),
                       part_as_built("lacks_leg", &Pairs::lacks_leg_), part_as_built("waits", &Pairs::waits_),
                       part_as_built("alone", &Pairs::alone_), state("bars_seen", &Pairs::patience_)});
    }

private:
    bool has_open_leg(const BarsAhead& bars) const;
    bool is_to_close(Side spread) const;
    bool is_held(Side spread) const {
        return left_position_->is_on(spread) && right_position_->is_on(other(spread));
    }
    std::optional<Side> awaited(const Wallet& account) const;
    void hold(Wallet& account, Side spread, double size, bool is_forced) const;

    Symbol left_, right_;
    Source spread_;
    Signal rebalance_;
    Joint<Position> left_position_, right_position_;
    std::vector<SymbolBar> symbol_bars_;  // of the two legs, kept from bar to bar
    Patience patience_;
    std::optional<bool> lacks_leg_;  // which a venue has refused, and the other may have traded
    std::optional<Side> waits_;      // the spread that is to be entered once both legs can
    bool may_await_ = true;          // a bar, with the orders that are to open a spread
    std::optional<Side> alone_;      // the side that a long spread has of the only leg in the last bar
};

void describe(const Pairs& pair, const Source& rule, RuleFacts& facts);

}  // namespace torvex
