#include "strategies/single_asset.h"

#include "indicators/series_of.h"
#include "rules.h"

namespace torvex {
namespace {

TEST(SingleAsset, TradesItsRules) {
    SingleAssetRules rules;
    rules.longs().enter = over(make::gt({}), close_of(btc), constant_source(100));
    rules.longs().exit = over(make::lt({}), close_of(btc), constant_source(95));
    SingleAsset strategy(btc, rules, Joint(Book(1000)));
    PaperWallet account(1000);
    const RunReport report = run(strategy, bars_of(btc, {100, 101, 100, 120, 90, 90}), account);
    EXPECT_EQ(told(report), "2: buy 10 BTC at 100, market 0; 5: sell 10 BTC at 90, market 1");
    EXPECT_EQ(report.equity_curve, (std::vector<double>{1000, 1000, 1000, 1200, 900, 900}));
}

TEST(SingleAsset, WaitsForItsRulesAndNotForItsGate) {
    SingleAssetRules rules;
    rules.shorts().target = source({1}, 3);
    rules.rebalance = signal("0", 9);
    SingleAsset strategy(btc, rules, Joint<Book>());
    std::string ready;
    for (int i = 0; i < 4; ++i) {
        ready += strategy.is_ready() ? "1" : "0";
        strategy.update(quotes({{btc, 100}}));
    }
    EXPECT_EQ(ready, "0001");
}

TEST(SingleAsset, SeesItsOwnBarsAndFillsAlone) {
    const Joint<Position> position;
    const Joint book(Book(1000));
    SingleAsset strategy(btc, {}, book, position);
    strategy.on_fill(filled(btc, 1, 100));
    strategy.on_fill(filled(eth, 1, 100));
    strategy.update(quotes({{btc, 110}}));
    strategy.update(quotes({{eth, 500}}));
    strategy.update(Snapshot::of_atom({flat(500), {}, {}}));
    EXPECT_EQ(position->size, 1);
    EXPECT_EQ(position->peak_running, 110);
    EXPECT_EQ(book->equity(), 1010);
}

// Else a size that follows the returns of trades would count one for every bar that the symbol misses.
TEST(SingleAsset, TellsOfATradeOnceHoweverManyBarsLackItsSymbol) {
    const Joint book(Book(1000));
    SingleAssetRules rules;
    rules.longs().enter = over(make::gt({}), close_of(eth), constant_source(1e9));
    SingleAsset strategy(btc, rules, book);
    strategy.on_fill(filled(btc, 1, 100));
    strategy.on_fill(filled(btc, -1, 110));
    strategy.update(quotes({{btc, 110}}));
    EXPECT_EQ(trade_pnl_of(book)->value(), 10);
    strategy.update(quotes({{eth, 50}}));
    EXPECT_FALSE(trade_pnl_of(book)->value());
    EXPECT_EQ(book->equity(), 1010);
}

TEST(SingleAsset, SaysWhatItCannotLoad) {
    SingleAssetRules rules;
    rules.longs().enter = over(make::gt({}), over(make::sma(3), close_of(btc)), constant_source(1));
    SingleAsset strategy(btc, rules, Joint<Book>()), other = strategy;
    rules.longs().enter = over(make::gt({}), over(make::sma(4), close_of(btc)), constant_source(1));
    const SingleAsset changed(btc, rules, Joint<Book>());
    const auto refusal = [&](const Json& state) {
        const Status loaded = strategy.load_state(state);
        return loaded ? "" : loaded.error().text();
    };
    const auto without = [&](const char* key) {
        Json::Object state = *strategy.save_state().object();
        state.erase(key);
        return Json(state);
    };
    EXPECT_EQ(refusal(Json::List{1u}), "single: expected a state object, got [1]");
    EXPECT_EQ(
        refusal(changed.save_state()),
        "long > field `lhs` > field `stats`: state was saved at period 4 but this run is configured with period 3 — "
        "resuming continues the same strategy, so the document must not have changed");
    EXPECT_EQ(refusal(without("position")),
              "position > position: invalid type: null, expected struct PositionState");
    EXPECT_EQ(refusal(without("bars_seen")), "bars_seen: invalid type: null, expected usize");
    EXPECT_EQ(refusal(without("long_stop")), "") << "there is none to load";
    EXPECT_EQ(refusal(without("symbol")), "") << "older states don't tell";
    EXPECT_EQ(refusal(without("series")), "");
}

TEST(SingleAsset, GoesOnWithItsOwnSymbolAndSeriesAlone) {
    const auto trader = [](const Symbol& traded, const Symbol& read) {
        SingleAssetRules rules;
        rules.longs().enter = over(make::gt({}), close_of(read), constant_source(1));
        return SingleAsset(traded, rules, Joint<Book>());
    };
    const Json state = trader(btc, btc).save_state();
    EXPECT_TRUE(trader(btc, btc).load_state(state));
    EXPECT_FALSE(trader(eth, btc).load_state(state));
    EXPECT_EQ(
        trader(eth, eth).load_state(state).error().text(),
        "field `series`: state was saved with [\"BTC\"] but this run is configured with [\"ETH\"] — resuming "
        "continues the same strategy, so the document must not have changed");
}

}  // namespace
}  // namespace torvex
