// The rules of one symbol, applied to every symbol on its own. All share a book, and the gate that resizes.
#pragma once

#include "strategies/members.h"
#include "strategies/patience.h"
#include "strategies/strategy_of.h"

namespace torvex {

class MultiAsset final : public StrategyOf<MultiAsset> {
public:
    struct Member : TradeRules {
        using Rules = TradeRules;
        Member(TradeRules rules, const Scope& scope)
            : TradeRules(std::move(rules)),
              position(scope.position),
              patience(patience_of<const TradeRules>(*this)) {
            go_by(*this, {scope.symbol});
        }

        Joint<Position> position;
        Patience patience;
        const Candle* candle = nullptr;  // of the symbol, while a bar is taken in

        static constexpr auto fields() {
            return std::tuple_cat(read(), signals(), size(), levels(part_as_built),
                                  std::tuple{part_as_built("position", &Member::position),
                                             part_as_built("bars_seen", &Member::patience)});
        }
    };

    MultiAsset(Joint<Book> book, Members<Member>::Make rules, Universe universe = Universe::floating(),
               Signal rebalance = constant_signal(false));

    bool update(const Snapshot& bar) override;
    void trade(Wallet& account) override;
    bool is_ready() const override;
    bool trades(const Symbol& symbol) const override { return members_.find(symbol); }
    void on_fill(const Fill& fill) override;
    SeriesSet traded() const { return members_.traded(); }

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
