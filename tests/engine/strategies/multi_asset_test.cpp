#include "strategies/multi_asset.h"

#include "rules.h"

namespace torvex {
namespace {

const std::vector<Symbol> nobody;

// Always wants to be long.
MultiAsset buyer(Universe universe = Universe::floating(), std::uint64_t warm_up = 0,
                 Signal gate = constant_signal(false)) {
    return MultiAsset(
        Joint<Book>(),
        [=](const Scope&) {
            TradeRules rules;
            rules.longs().enter = signal("1", warm_up);
            return rules;
        },
        std::move(universe), std::move(gate));
}
std::string orders_of(MultiAsset& strategy) {
    Notebook account;
    strategy.trade(account);
    return account.read();
}

TEST(MultiAsset, TradesEachSymbolOnceItIsReady) {
    MultiAsset strategy = buyer(Universe::any_of({btc, eth}), 3);
    const std::pair<std::vector<Symbol>, const char*> bars[] = {
        {{btc}, ""},
        {{sol}, ""},
        {{eth, btc}, "buy BTC 1; cancel BTC"},
        {{}, ""},
        {{eth}, "buy BTC 1; cancel BTC"},
        {{eth}, "buy BTC 1; cancel BTC; buy ETH 1; cancel ETH"}};
    for (const auto& [symbols, orders] : bars) {
        Snapshot bar;
        for (const Symbol& symbol : symbols) bar.push(symbol, {}, {flat(100), {}, {}});
        strategy.update(bar);
        EXPECT_TRUE(strategy.is_ready());
        EXPECT_EQ(orders_of(strategy), orders);
    }
    strategy.reset();
    strategy.update(quotes({{btc, 100}}));
    EXPECT_EQ(orders_of(strategy), "");
}

TEST(MultiAsset, OfAStrictUniverseWaitsForAllOfIt) {
    MultiAsset strategy = buyer(Universe::all_of({btc, eth}), 2);
    std::string ready;
    for (int i = 0; i < 3; ++i) {
        ready += strategy.is_ready() ? "1" : "0";
        strategy.update(quotes({{btc, 1}, {eth, 1}}));
    }
    EXPECT_EQ(ready, "001");
    EXPECT_THROW(strategy.update(quotes({{btc, 1}})), Stopped);
    EXPECT_THROW(strategy.update(Snapshot()), Stopped);
}

TEST(MultiAsset, ResizesAllOrThoseThatAreNotHeldOut) {
    const std::vector<Symbol> one{btc};
    const struct {
        const char* gate;
        const std::vector<Symbol>* held_out;
        const char *orders, *on_a_bar_of_others;
    } cases[] = {{"0", nullptr, "", ""},
                 {"0", &nobody, "buy BTC 1; buy ETH 1", "buy BTC 1; buy ETH 1"},
                 {"0", &one, "buy ETH 1", "buy ETH 1"},
                 {"1", &one, "buy BTC 1; buy ETH 1", "buy ETH 1"}};
    for (const auto& [gate, held_out, orders, on_a_bar_of_others] : cases) {
        MultiAsset strategy = buyer(Universe::floating(), 0, signal(gate));
        strategy.update(quotes({{btc, 1}, {eth, 1}}));
        for (const Symbol& symbol : {btc, eth}) strategy.on_fill(filled(symbol, 1, 1));
        strategy.force_rebalance(held_out);
        EXPECT_EQ(orders_of(strategy), orders);
        strategy.update(Snapshot());
        EXPECT_EQ(orders_of(strategy), on_a_bar_of_others);
    }
}

// A level reads the position of its own symbol, with the fills and the bar of the current step.
TEST(MultiAsset, GivesEachSymbolItsPosition) {
    MultiAsset strategy(Joint<Book>(), [](const Scope& scope) {
        TradeRules rules;
        rules.longs().stop = entry_of(scope.position), rules.longs().target = peak_of(scope.position);
        return rules;
    });
    strategy.update(quotes({{btc, 100}, {eth, 50}}));
    strategy.on_fill(filled(btc, 1, 101));
    strategy.on_fill(filled(eth, 1, 51));
    strategy.update(quotes({{btc, 110}, {eth, 60}}));
    EXPECT_EQ(orders_of(strategy), "stop BTC 101; target BTC 101; stop ETH 51; target ETH 51");
    strategy.update(quotes({{btc, 110}}));
    EXPECT_EQ(orders_of(strategy), "stop BTC 101; target BTC 110") << "the levels of ETH rest already";
}

TEST(MultiAsset, ResizesWhatTheBarOfItsGateLacksOnItsNextBar) {
    MultiAsset strategy = buyer(Universe::floating(), 0, signal("010"));
    strategy.update(quotes({{btc, 1}, {eth, 1}}));
    for (const Symbol& symbol : {btc, eth}) strategy.on_fill(filled(symbol, 1, 1));
    for (const auto& [symbol, orders] :
         {std::pair(btc, "buy BTC 1"), std::pair(eth, "buy ETH 1"), std::pair(eth, "")}) {
        strategy.update(quotes({{symbol, 1}}));
        EXPECT_EQ(orders_of(strategy), orders);
        ASSERT_TRUE(strategy.load_state(strategy.save_state()));
    }
}

}  // namespace
}  // namespace torvex
