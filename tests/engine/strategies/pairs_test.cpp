#include "strategies/pairs.h"

#include "indicators/makers.h"
#include "indicators/pair_spread.h"
#include "rules.h"
#include "runtime/leaves/pick.h"

namespace torvex {
namespace {

// Signals that hold, by their letters: L and l enter and leave a long spread, S and s a short one, R resizes.
Pairs pair_of(std::string_view signals, TradeRules rules = {}) {
    rules.longs().enter = constant_signal(signals.contains('L'));
    rules.longs().exit = constant_signal(signals.contains('l'));
    rules.shorts().enter = constant_signal(signals.contains('S'));
    rules.shorts().exit = constant_signal(signals.contains('s'));
    const Joint<Book> book;
    return Pairs({btc, book}, {eth, book}, pair_spread(btc, eth), std::move(rules),
                 constant_signal(signals.contains('R')));
}

struct Held {
    double left, right;
};
constexpr Held nothing{0, 0}, long_spread{1, -2}, short_spread{-1, 2};

// What the strategy asks for where ETH costs 100.
std::string orders_of(Pairs strategy, Held held, double spread = 5) {
    if (held.left != 0) strategy.on_fill(filled(btc, held.left, 100));
    if (held.right != 0) strategy.on_fill(filled(eth, held.right, 100));
    strategy.update(quotes({{btc, 100 + spread}, {eth, 100}}));
    Notebook account;
    strategy.trade(account);
    return account.read();
}

const char *const buy = "buy BTC 0.5; sell ETH 0.5", *const sell = "sell BTC 0.5; buy ETH 0.5",
                  *const close = "close BTC; close ETH";

TEST(Pairs, ClosesBeforeItTurnsAndTurnsBeforeItResizes) {
    const struct {
        Held held;
        const char* signals;
        const char* orders;
    } cases[] = {
        {nothing, "LS", buy},      {nothing, "S", sell},        {nothing, "lsR", ""},
        {long_spread, "L", ""},    {long_spread, "LS", sell},   {long_spread, "lS", close},
        {long_spread, "s", ""},    {long_spread, "R", buy},     {long_spread, "SR", sell},
        {short_spread, "LS", buy}, {short_spread, "sL", close}, {short_spread, "l", ""},
        {short_spread, "R", sell}, {{1, 0}, "l", close},        {{1, 0}, "s", ""},
        {{0, -2}, "l", close},     {{-1, 0}, "s", close},       {{0, 2}, "s", close},
        {{1, 0}, "LR", buy},       {{1, 0}, "R", ""},           {{1, 2}, "l", close},
        {{1, 2}, "s", close},      {{-1, -2}, "l", close},      {{1, 0}, "lL", close},
    };
    for (const auto& [held, signals, orders] : cases) {
        EXPECT_EQ(orders_of(pair_of(signals), held), orders)
            << signals << " " << held.left << " " << held.right;
    }
}

TEST(Pairs, ClosesAtTheLevelsOfTheSpread) {
    TradeRules rules;
    rules.longs().stop = constant_source(2), rules.longs().target = constant_source(8);
    rules.shorts().stop = constant_source(8), rules.shorts().target = constant_source(2);
    const struct {
        double spread;
        const char* orders;
    } cases[] = {{1, close}, {2, close}, {3, ""}, {7, ""}, {8, close}, {9, close}, {nan, ""}};
    for (const auto& [spread, orders] : cases) {
        for (const Held held : {long_spread, short_spread, Held{1, 0}, Held{0, 2}}) {
            EXPECT_EQ(orders_of(pair_of("", rules), held, spread), orders) << spread;
        }
        EXPECT_EQ(orders_of(pair_of("", rules), nothing, spread), "");
    }
    rules.longs().stop = source({none}), rules.longs().target.reset();
    EXPECT_EQ(orders_of(pair_of("S", rules), long_spread, 1), sell);
}

TEST(Pairs, SharesItsSizeBetweenTheLegs) {
    TradeRules rules;
    rules.sizing = constant_source(0.8);
    EXPECT_EQ(orders_of(pair_of("L", rules), nothing), "buy BTC 0.4; sell ETH 0.4");
    rules.sizing = source({none});
    EXPECT_EQ(orders_of(pair_of("lS", rules), long_spread), "");
}

TEST(Pairs, IsResizedOnDemand) {
    const std::vector<Symbol> nobody, left{btc}, both{btc, eth};
    const struct {
        const std::vector<Symbol>* held_out;
        const char* signals;
        const char* orders;
    } cases[] = {
        {&nobody, "", buy}, {&left, "", "sell ETH 0.5"}, {&both, "", ""}, {&both, "R", buy}, {nullptr, "", ""}};
    for (const auto& [held_out, signals, orders] : cases) {
        Pairs strategy = pair_of(signals);
        strategy.force_rebalance(&both);
        strategy.force_rebalance(held_out);
        EXPECT_EQ(orders_of(std::move(strategy), long_spread), orders);
    }
}

// A bar without the pair must not resize what an order is about to close.
TEST(Pairs, LetsTheOrdersThatEndItMeetTheirBar) {
    TradeRules rules;
    rules.longs().exit = signal("10");
    const Joint<Book> book;
    Pairs strategy({btc, book}, {eth, book}, pair_spread(btc, eth), std::move(rules), constant_signal(true));
    strategy.on_fill(filled(btc, 1, 100));
    strategy.on_fill(filled(eth, -1, 100));
    Notebook account;
    const std::pair<Snapshot, const char*> bars[] = {
        {quotes({{btc, 100}, {eth, 100}}), close},
        {quotes({{sol, 100}}), ""},
        {quotes({{btc, 100}, {eth, 100}}), close},  // for they have not filled
    };
    for (const auto& [bar, orders] : bars) {
        strategy.update(bar);
        strategy.trade(account);
        EXPECT_EQ(account.read(), orders);
    }
}

// Rules over the days of one leg are not asked by the hours of the other.
TEST(Pairs, GoesByTheCadenceThatItReads) {
    TradeRules rules;
    rules.sizing = over<Snapshot>(make::field(BarField::close), Pick::matching({btc, StreamId("1d")}));
    const Joint<Book> book;
    Pairs strategy({btc, book}, {eth, book}, pair_spread(btc, eth), rules, constant_signal(true));
    const std::pair<const char*, bool> cadences[] = {{"1h", false}, {"1d", true}};
    for (const Symbol& leg : {btc, eth}) {
        for (const auto& [cadence, counts] : cadences) {
            Snapshot bar;
            bar.push(leg, StreamId(cadence), {flat(10), {}, {}});
            EXPECT_TRUE(strategy.update(bar));
            EXPECT_EQ(strategy.is_bar_of_rules(), counts) << leg.str() << " " << cadence;
        }
    }
}

TEST(Pairs, WaitsForItsRulesAlone) {
    TradeRules rules;
    rules.longs().exit = signal("0", 3);
    const Joint<Book> book;
    Pairs strategy({btc, book}, {eth, book}, pair_spread(btc, eth), rules, signal("0", 9));
    std::string ready;
    for (int i = 0; i < 4; ++i) {
        ready += strategy.is_ready() ? "1" : "0";
        strategy.update(quotes({{btc, 100}, {eth, 100}}));
    }
    EXPECT_EQ(ready, "0001");
}

}  // namespace
}  // namespace torvex
