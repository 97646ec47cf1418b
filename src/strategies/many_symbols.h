// What all strategies of many symbols do alike. Each symbol has rules and a position of its own, all share a book, and
// a gate says when they are sized or chosen anew.
#pragma once

#include "strategies/members.h"
#include "strategies/strategy_of.h"

namespace torvex {

// What a strategy has of a symbol, beside its rules. A Member takes in the bars that have anything for it: take(bars).
template <class OfSymbol>
struct MemberOf : OfSymbol {
    using Rules = OfSymbol;
    MemberOf(Rules rules, const Scope& scope) : Rules(std::move(rules)), position(scope.position) {}

    Joint<Position> position;
    const Candle* candle = nullptr;  // of the symbol, while a bar is taken in
};

// The strategy names its class in messages: static constexpr std::string_view name = "BasketStrategy".
template <class Self, class Member>
class ManySymbols : public StrategyOf<Self> {
public:
    bool update(const BarsAhead& ahead) override {
        const Snapshot& bar = ahead.now();
        members_.meet(bar, Self::name);
        const std::span<const SymbolBar> bars = symbol_bars_.of(bar);
        const bool has_gate_series = rebalance_->shape().series.is_any_in(bar);
        if (!has_gate_series && !members_.is_any_in(bar, bars)) {
            members_.each([](const Symbol&, Member& member) {
                member.has_symbol = member.has_bar = member.has_opened = false;
            });
            return has_gate_bar_ = false;
        }
        has_gate_bar_ = members_.look_at(ahead, bars) || has_gate_series;
        this->book_->update(bars, has_gate_bar_, bars.empty() && members_.is_any_priced());
        members_.take(ahead);
        if (has_gate_bar_) rebalance_.update(ahead);
        return true;
    }
    bool is_bar_of_rules() const override { return has_gate_bar_; }
    void on_fill(const Fill& fill) override {
        if (Member* member = members_.find(fill.symbol)) member->position->apply(fill);
        this->book_->apply(fill);
    }
    void on_reject(const Rejection& rejection) override {
        if (Member* member = members_.find(rejection.symbol)) member->position->on_reject(rejection);
    }
    void stay(const Symbol& symbol) override {
        if (Member* member = members_.find(symbol)) member->position->stay();
    }
    bool trades(const Symbol& symbol) const override { return members_.find(symbol); }
    SeriesSet traded() const { return members_.traded(); }

protected:
    ManySymbols(Joint<Book> book, Members<Member>::Make rules, Universe universe, Signal rebalance)
        : StrategyOf<Self>(book),
          rebalance_(std::move(rebalance)),
          members_(std::move(rules), std::move(universe), std::move(book)) {}

    bool fires() const { return has_gate_bar_ && holds(rebalance_); }

    Signal rebalance_;
    Members<Member> members_;

private:
    bool has_gate_bar_ = true;  // one that counts for the rules of a symbol, or for the gate itself
    SymbolBars symbol_bars_;
};

}  // namespace torvex
