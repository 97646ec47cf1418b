// A strategy of the spread between two symbols. A long spread is long the left one and short the right one, a
// short spread the other way round; both legs are for half the size.
#pragma once

#include "strategies/scope.h"
#include "strategies/strategy_of.h"

namespace torvex {

// The levels are values of the spread, not of a price.
struct PairsRules : Levels {
    Signal long_enter = constant_signal(false), long_exit = constant_signal(false);
    Signal short_enter = constant_signal(false), short_exit = constant_signal(false);
    Source sizing = constant_source(1.0);

    static constexpr auto signals() {
        return std::tuple{
            part("long_enter", &PairsRules::long_enter), part("long_exit", &PairsRules::long_exit),
            part("short_enter", &PairsRules::short_enter), part("short_exit", &PairsRules::short_exit)};
    }
    static constexpr auto size() { return std::tuple{part("sizing", &PairsRules::sizing)}; }
    static constexpr auto fields() { return std::tuple_cat(signals(), fields_with<FieldKind::part>(), size()); }
};

class Pairs final : public StrategyOf<Pairs>, public PairsRules {
public:
    // The scopes have one book. The gate resizes what is held.
    Pairs(Scope left, Scope right, PairsRules rules, Signal rebalance = constant_signal(false));

    void update(const Snapshot& bar) override;
    void trade(Wallet& account) override;
    bool is_ready() const override { return bars_seen_ >= warm_up_; }
    void on_fill(const Fill& fill) override;

    static constexpr std::string_view kind = "pairs";
    static constexpr auto fields() {
        return std::tuple_cat(
            signals(), std::tuple{part("spread", &Pairs::spread_)}, fields_with<FieldKind::part>(), size(),
            std::tuple{part("rebalance", &Pairs::rebalance_), part("left_position", &Pairs::left_position_),
                       part("right_position", &Pairs::right_position_), part("book", &Pairs::book_),
                       state("bars_seen", &Pairs::bars_seen_)});
    }

private:
    // A long spread is +1, a short one -1.
    void hold(Wallet& account, int direction, double size, bool is_forced) const;
    bool is_to_close(int direction) const;

    Symbol left_, right_;
    Source spread_;
    Signal rebalance_;
    Joint<Position> left_position_, right_position_;
    std::vector<SymbolBar> symbol_bars_;  // of the two legs, kept from bar to bar
    std::uint64_t bars_seen_ = 0, warm_up_;
};

}  // namespace torvex
