/*
 * Checks which orders trading rules write for a position, by running them with signals and price
 * levels that stay constant and reading the result back as text. Two helpers carry most tests: one
 * turns letters into rules, the other trades those rules once against a position of a given size.
 * The tests of waiting orders and of resizing keep their position or rules over several calls
 * instead, since there the outcome depends on what came before.
 */
#include "strategies/trade_rules.h"

#include "indicators/makers.h"
#include "rules.h"
#include "runtime/leaves/pick.h"
#include "strategies/position.h"

namespace torvex {
namespace {

// Signals that hold, by their letters: L and l enter and leave a long position, S and s a short one.
TradeRules rules_of(std::string_view signals) {
    TradeRules rules;
    rules.longs().enter = constant_signal(signals.contains('L'));
    rules.longs().exit = constant_signal(signals.contains('l'));
    rules.shorts().enter = constant_signal(signals.contains('S'));
    rules.shorts().exit = constant_signal(signals.contains('s'));
    // The levels of the two sides differ and are mirrored, so an order such as "stop BTC 110"
    // shows by its number alone whose guards were placed.
    rules.longs().stop = constant_source(90), rules.longs().target = constant_source(120);
    rules.shorts().stop = constant_source(110), rules.shorts().target = constant_source(80);
    rules.sizing = constant_source(0.5);
    return rules;
}
std::string orders_of(TradeRules rules, double held, bool rebalances = false) {
    Notebook account;
    // The sign of the size is the direction: 2 is a long position and -2 a short one.
    Position position{.size = held};
    rules.trade(account, btc, position, rebalances);
    return account.read();
}

// An entry to the other side wins over an exit, so "Sl" with 2 held sells. A side already held is
// not entered again, the exit of the other side has no effect, and 1e-8 counts as holding nothing.
TEST(Leg, EntriesComeBeforeExitsAndBothBeforeTheRest) {
    const char *buy = "buy BTC 0.5; cancel BTC", *sell = "sell BTC 0.5; cancel BTC",
               *close = "close BTC; cancel BTC", *guard_long = "stop BTC 90; target BTC 120",
               *guard_short = "stop BTC 110; target BTC 80";
    const struct {
        double held;
        const char* signals;
        const char* orders;
    } cases[] = {
        {0, "LS", buy},   {0, "S", sell},       {0, "ls", ""},          {1e-8, "", ""},
        {1e-8, "L", buy}, {2, "L", guard_long}, {2, "LS", sell},        {2, "Sl", sell},
        {2, "l", close},  {2, "s", guard_long}, {2, "", guard_long},    {-2, "S", guard_short},
        {-2, "LS", buy},  {-2, "s", close},     {-2, "l", guard_short}, {-2, "", guard_short},
    };
    for (const auto& [held, signals, orders] : cases) {
        EXPECT_EQ(orders_of(rules_of(signals), held), orders) << signals << " with " << held;
    }
}

TEST(Leg, KeepsItsGuardsWhereItCannotTurnRound) {
    TradeRules rules = rules_of("S");
    // An infinite size still reaches the account, but no cancel follows it: the position of 2
    // stays and needs its stop and target.
    rules.sizing = constant_source(std::numeric_limits<double>::infinity());
    EXPECT_EQ(orders_of(rules, 2), "sell BTC inf; stop BTC 90; target BTC 120");
}

TEST(Leg, ResizesWhatItHolds) {
    EXPECT_EQ(orders_of(rules_of(""), 2, true), "buy BTC 0.5; stop BTC 90; target BTC 120");
    EXPECT_EQ(orders_of(rules_of(""), -2, true), "sell BTC 0.5; stop BTC 110; target BTC 80");
    EXPECT_EQ(orders_of(rules_of("l"), 2, true), "close BTC; cancel BTC");
    EXPECT_EQ(orders_of(rules_of(""), 0, true), "");
}

// The order fills on the symbol's next bar, and bars of other symbols may come before that one.
TEST(Leg, LeavesAPositionAloneWhileTheOrderThatEndsItWaits) {
    // Where the order was refused, who wanted out still does.
    for (const auto& [signals, after] :
         {std::pair{"l", "close BTC; cancel BTC"}, {"S", "stop BTC 90; target BTC 120"}}) {
        Notebook account;
        Position position{.size = 2};
        rules_of(signals).trade(account, btc, position, false);
        // Reading also empties the notebook, so the next read shows the second trade alone.
        account.read();
        rules_of("").trade(account, btc, position, true);
        EXPECT_EQ(account.read(), "");
        // The bar ends the wait, and the size is still 2. The exit is then repeated though its
        // signal is gone, while the turn to the other side is dropped and the guards return.
        position.update(flat(100));
        rules_of("").trade(account, btc, position, false);
        EXPECT_EQ(account.read(), after);
    }
}

// Rules that read the time of a series alone can't tell whether it has prices, but find out.
TEST(Leg, IsResizedOnTheBarsOfItsRules) {
    const StreamId hours("1h"), minutes("1m");
    TradeRules rules = rules_of("");
    rules.longs().enter = over<Snapshot>(make::rollover(CalendarField::day), Pick::matching({btc, hours}));
    rules.go_by(rules, {btc});
    Position position{.size = 2};
    // A wish to resize is kept until a bar of the hourly stream brings a price. It arises on the
    // second bar, which has none, passes over the minute bar, is met on the fourth and is then
    // spent.
    const struct {
        StreamId stream;
        bool has_price, fires, is_resized;
    } bars[] = {{hours, true, false, false},
                {hours, false, true, false},
                {minutes, true, false, false},
                {hours, true, false, true},
                {minutes, true, false, false}};
    for (const auto& [stream, has_price, fires, is_resized] : bars) {
        Snapshot bar;
        bar.push(btc, stream, {has_price ? std::optional(flat(100)) : std::nullopt, {}, {}});
        rules.look_at(bar, has_price);
        EXPECT_EQ(rules.resize(position, fires), is_resized);
    }
}

TEST(Leg, DoesNothingWithoutASize) {
    TradeRules rules = rules_of("lS");
    // Without a size even the exit and the guards are left out, not just the entry.
    rules.sizing = source({none});
    EXPECT_EQ(orders_of(rules, 2, true), "");
}

TEST(Leg, GuardsWithTheLevelsThatThereAre) {
    TradeRules rules = rules_of("");
    // A level that was not set and one that gives no value are treated alike: the other guard is
    // still placed.
    rules.longs().stop.reset();
    rules.shorts().target = source({none});
    EXPECT_EQ(orders_of(rules, 2), "target BTC 120");
    EXPECT_EQ(orders_of(rules, -2), "stop BTC 110");
}

}  // namespace
}  // namespace torvex
