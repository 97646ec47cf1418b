// A strategy of one symbol.
#pragma once

#include "snapshot/saved_symbol.h"
#include "strategies/book.h"
#include "strategies/patience.h"
#include "strategies/position.h"
#include "strategies/strategy_of.h"

namespace torvex {

struct SingleAssetRules : TradeRules {
    Signal rebalance = constant_signal(false);  // resizes what is held
};

class SingleAsset final : public StrategyOf<SingleAsset>, public SingleAssetRules {
public:
    using Rules = SingleAssetRules;

    // The position and the book are those that the rules read, if they read any.
    SingleAsset(Symbol symbol, SingleAssetRules rules, Joint<Book> book,
                Joint<Position> position = Joint<Position>());

    bool update(const BarsAhead& bars) override;
    bool is_bar_of_rules() const override { return has_bar; }
    void trade(Wallet& account) override;
    bool is_ready() const override { return patience_.is_over(); }
    std::size_t quiet_bars() const override {
        return is_ready() ? rebalance.bars_until_one_holds(TradeRules::quiet_bars(*position_))
                          : patience_.lasting_bars();
    }
    bool guards() const override { return guard(*position_); }
    void pass(const BarsAhead& quiet) override;
    bool pass_guarded(const BarsAhead& quiet, Wallet& account, std::vector<double>& worth) override;
    bool trades(const Symbol& symbol) const override { return symbol == symbol_; }
    void on_fill(const Fill& fill) override;
    void on_reject(const Rejection& rejection) override {
        if (rejection.symbol == symbol_) position_->on_reject(rejection);
    }
    void stay(const Symbol& symbol) override {
        if (symbol == symbol_) position_->stay();
    }
    const SeriesSet& traded() const { return series; }
    const Symbol& symbol() const { return symbol_; }

    static constexpr std::string_view kind = "single";
    static constexpr auto fields() {
        return std::tuple_cat(TradeRules::fields(), std::tuple{parameter("symbol", &SingleAsset::symbol_),
                                                               part("rebalance", &SingleAssetRules::rebalance),
                                                               part("position", &SingleAsset::position_),
                                                               part("book", &SingleAsset::book_),
                                                               state("bars_seen", &SingleAsset::patience_)});
    }

private:
    // Takes in a quiet bar, and those that are known behind it later.
    void pass(const BarsAhead& quiet, const Candle& now);

    Symbol symbol_;
    Joint<Position> position_;
    Patience patience_;
};

}  // namespace torvex
