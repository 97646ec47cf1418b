// The rules of one symbol, applied to every symbol on its own. All share a book, and the gate that resizes.
#pragma once

#include "strategies/members.h"
#include "strategies/strategy_of.h"

namespace torvex {

// How many bars a member has seen. A saved count that is none leaves it as it was.
struct SeenBars {
    std::uint64_t count = 0;

    Json save() const { return count; }
    Status load(const Json& saved) {
        if (const std::uint64_t* read = saved.unsigned_integer()) count = *read;
        return {};
    }
};

class MultiAsset final : public StrategyOf<MultiAsset> {
public:
    struct Member : TradeRules {
        using Rules = TradeRules;
        Member(TradeRules rules, const Scope& scope)
            : TradeRules(std::move(rules)),
              position(scope.position),
              warm_up(torvex::stable_bars<const TradeRules>(*this)) {
            reads_symbol = read_symbol(scope.symbol, *this);
        }

        bool is_ready() const { return bars_seen.count >= warm_up; }

        Joint<Position> position;
        SeenBars bars_seen;
        std::uint64_t warm_up;
        bool has_symbol = true;  // in the current bar

        static constexpr auto fields() {
            return std::tuple_cat(signals(), size(), levels(part_as_built),
                                  std::tuple{part_as_built("position", &Member::position),
                                             part_as_built("bars_seen", &Member::bars_seen)});
        }
    };

    MultiAsset(Joint<Book> book, Members<Member>::Make rules, Universe universe = Universe::floating(),
               Signal rebalance = constant_signal(false));

    void update(const Snapshot& bar) override;
    void trade(Wallet& account) override;
    bool is_ready() const override;
    bool is_fed_by(const Snapshot& bar) const override {
        return members_.are_fed_by(bar) || rebalance_->is_fed_by(bar);
    }
    bool trades(const Symbol& symbol) const override { return members_.find(symbol); }
    void on_fill(const Fill& fill) override;

    static constexpr std::string_view kind = "multi";
    static constexpr auto fields() {
        return std::tuple{part_as_built("book", &MultiAsset::book_),
                          part_as_built("rebalance", &MultiAsset::rebalance_),
                          bare_part("symbols", &MultiAsset::members_)};
    }

private:
    Signal rebalance_;
    bool has_gate_bar_ = true;  // one that counts for the rules of a symbol, or for the gate itself
    Members<Member> members_;
    SymbolBars symbol_bars_;
};

}  // namespace torvex
