// The rules of one symbol, applied to every symbol on its own. All share a book, and the gate that resizes.
#pragma once

#include "strategies/many_symbols.h"
#include "strategies/patience.h"

namespace torvex {

struct TradedSymbol : MemberOf<TradeRules> {
    TradedSymbol(TradeRules rules, const Scope& scope)
        : MemberOf(std::move(rules), scope), patience(patience_of<const TradeRules>(*this)) {}

    Patience patience;

    void take(const BarsAhead& bars) {
        if (candle) position->update(*candle);
        follow(*this, bars);
        if (has_bar) patience.take(bars.now());
    }

    static constexpr auto fields() {
        return std::tuple_cat(read(), signals(), size(), levels(part_as_built),
                              std::tuple{part_as_built("position", &TradedSymbol::position),
                                         part_as_built("bars_seen", &TradedSymbol::patience)});
    }
};

class MultiAsset final : public ManySymbols<MultiAsset, TradedSymbol> {
public:
    MultiAsset(Joint<Book> book, Members<TradedSymbol>::Make rules, Universe universe = Universe::floating(),
               Signal rebalance = constant_signal(false));

    void trade(Wallet& account) override;
    bool is_ready() const override;

    static constexpr std::string_view kind = "multi", name = "MultiAssetStrategy";
    static constexpr auto fields() {
        return std::tuple{part_as_built("book", &MultiAsset::book_),
                          part_as_built("rebalance", &MultiAsset::rebalance_),
                          bare_part("symbols", &MultiAsset::members_)};
    }
};

}  // namespace torvex
