#include "strategies/basket.h"

#include <regex>

#include "rules.h"

namespace torvex {
namespace {

struct Row {
    Symbol symbol;
    double held;
    MaybeReal score, size;
};

Selection best_and_worst(std::uint64_t longs, std::uint64_t shorts) {
    return Selection::top_bottom(longs, shorts, Selection::everything());
}

Basket basket_of(const std::vector<Row>& rows, Basket::Setup setup) {
    setup.rules = [=](const Scope& scope) {
        const auto row = std::ranges::find(rows, scope.symbol, &Row::symbol);
        BasketRules rules;
        rules.score = source({row->score}), rules.sizing = source({row->size});
        rules.longs().stop = constant_source(90), rules.shorts().target = constant_source(80);
        return rules;
    };
    return Basket(Joint<Book>(), std::move(setup));
}

std::string orders_of(const std::vector<Row>& rows, Basket strategy) {
    Snapshot bar;
    for (const Row& row : rows) bar.push(row.symbol, {}, {flat(100), {}, {}});
    strategy.update(bar);
    for (const Row& row : rows) {
        if (row.held != 0) strategy.on_fill(filled(row.symbol, row.held, 100));
    }
    Notebook account;
    strategy.trade(account);
    return account.read();
}
std::string orders_of(const std::vector<Row>& rows, Basket::Setup setup) {
    return orders_of(rows, basket_of(rows, std::move(setup)));
}

TEST(Basket, HoldsWhatIsSelected) {
    const Selection pick = best_and_worst(1, 1);
    const struct {
        const char* name;
        std::vector<Row> rows;
        const char* orders;
    } cases[] = {
        {"opens",
         {{eth, 0, 1, 0.4}, {btc, 0, 3, 0.4}, {sol, 0, 2, 0.4}},
         "buy BTC 0.4; cancel BTC; sell ETH 0.4; cancel ETH"},
        {"keeps, turns round and closes",
         {{btc, 1, 3, 0.4}, {eth, 1, 1, 0.4}, {sol, -1, 2, 0.4}},
         "sell ETH 0.4; cancel ETH; close SOL; cancel SOL; stop BTC 90"},
        {"has no size", {{btc, -1, 3, none}, {eth, 0, 1, 0.4}}, "sell ETH 0.4; cancel ETH; target BTC 80"},
        {"has no score",
         {{btc, 1, none, 0.4}, {eth, 0, 1, 0.4}},
         "close BTC; cancel BTC; buy ETH 0.4; cancel ETH"},
        {"has a score that is no number", {{btc, 1, nan, 0.4}, {eth, 0, nan, 0.4}}, "close BTC; cancel BTC"},
        {"evens out its sides",
         {{btc, 0, 3, 0.8}, {eth, 0, 1, 0.2}},
         "buy BTC 0.2; cancel BTC; sell ETH 0.2; cancel ETH"},
        {"asks for too much",
         {{btc, 0, 3, 2}, {eth, 0, 1, 2}},
         "buy BTC 1; cancel BTC; sell ETH 1; cancel ETH"},
    };
    for (const auto& [name, rows, orders] : cases) {
        EXPECT_EQ(orders_of(rows, Basket::Setup{.rules = {}, .selection = pick}), orders) << name;
    }
}

TEST(Basket, EvensOutItsSidesIfItIsTo) {
    const std::vector<Row> rows{{Symbol("A"), 0, 4, 0.5}, {Symbol("B"), 0, 3, 0.3}, {Symbol("C"), 0, 1, 0.4}};
    const Selection pick = best_and_worst(2, 1);
    const auto sizes = [&](bool balances) {
        std::string orders =
            orders_of(rows, Basket::Setup{.rules = {}, .selection = pick, .balances_sides = balances});
        return orders;
    };
    EXPECT_EQ(sizes(true), "buy A 0.25; cancel A; buy B 0.15; cancel B; sell C 0.4; cancel C");
    EXPECT_EQ(sizes(false), "buy A 0.5; cancel A; buy B 0.3; cancel B; sell C 0.4; cancel C");
}

TEST(Basket, ActsOnItsGateOrOnDemand) {
    const std::vector<Row> rows{{btc, 1, 1, 0.4}, {eth, 1, 2, 0.4}};
    const std::vector<Symbol> nobody, one{btc};
    const struct {
        const char* gate;
        const std::vector<Symbol>* held_out;
        const char* orders;
    } cases[] = {
        {"0", nullptr, "stop BTC 90; stop ETH 90"},
        {"-", nullptr, "stop BTC 90; stop ETH 90"},
        {"1", &one, "close BTC; cancel BTC; close ETH; cancel ETH"},
        {"0", &nobody, "close BTC; cancel BTC; close ETH; cancel ETH"},
        {"0", &one, "close ETH; cancel ETH; stop BTC 90"},
    };
    for (const auto& [gate, held_out, orders] : cases) {
        Basket strategy = basket_of(rows, {.rules = {}, .rebalance = signal(gate)});
        strategy.force_rebalance(held_out);
        EXPECT_EQ(orders_of(rows, std::move(strategy)), orders) << gate;
    }
}

// What it chooses by a score that is none yet, it would have to take back, and what its stop can't guard, to bear.
TEST(Basket, WaitsUntilItsRulesAreStable) {
    const auto basket = [] {
        return Basket(Joint<Book>(), {.rules =
                                          [](const Scope& scope) {
                                              BasketRules rules;
                                              rules.score = source({scope.symbol == btc ? 2.0 : 1.0}, 2);
                                              rules.sizing = constant_source(0.4);
                                              if (scope.symbol == btc) rules.longs().stop = source({90}, 4);
                                              return rules;
                                          },
                                      .selection = best_and_worst(1, 0)});
    };
    Basket strategy = basket();
    std::vector<std::string> orders;
    const auto trade = [&](Basket& strategy) {
        strategy.update(quotes({{btc, 100}, {eth, 100}}));
        Notebook account;
        strategy.trade(account);
        orders.push_back(account.read());
    };
    for (int bar = 0; bar < 4; ++bar) trade(strategy);
    EXPECT_EQ(orders, (std::vector<std::string>{"", "buy ETH 0.4; cancel ETH", "buy ETH 0.4; cancel ETH",
                                                "buy BTC 0.4; cancel BTC"}));

    // States that don't tell how long they have waited go on at once.
    strategy.on_fill(filled(btc, 1, 100));
    const std::regex count(R"("bars_seen":\d+,)");
    Basket resumed = basket();
    ASSERT_TRUE(resumed.load_state(*parse_json(std::regex_replace(strategy.save_state().write(), count, ""))));
    trade(resumed);
    EXPECT_EQ(orders.back(), "stop BTC 90");
}

TEST(Basket, ChoosesOnTheNextBarThatHasASymbol) {
    for (const bool is_told_to : {false, true}) {
        Basket strategy = basket_of(
            {{btc, 0, 3, 0.4}},
            {.rules = {}, .selection = best_and_worst(1, 0), .rebalance = signal(is_told_to ? "0" : "0100")});
        std::vector<std::string> orders;
        const std::vector<Symbol> nobody;
        for (const Snapshot& bar :
             {quotes({{btc, 100}}), Snapshot(), quotes({{btc, 100}}), quotes({{btc, 100}})}) {
            strategy.update(bar);
            Notebook account;
            strategy.force_rebalance(is_told_to && bar.size() == 0 ? &nobody : nullptr);
            strategy.trade(account);
            ASSERT_TRUE(strategy.load_state(strategy.save_state()));
            orders.push_back(account.read());
        }
        const std::string order = "buy BTC 0.4; cancel BTC";
        EXPECT_EQ(orders, is_told_to ? (std::vector<std::string>{"", order, "", ""})
                                     : (std::vector<std::string>{"", "", order, ""}));
    }
}

TEST(Basket, OfAStrictUniverseWaitsForAllOfIt) {
    const std::vector<Row> rows{{btc, 0, nan, 0.4}, {eth, 0, 1, 0.4}, {sol, 0, none, none}};
    Basket strategy = basket_of(rows, {.rules = {}, .universe = Universe::all_of({btc, eth})});
    EXPECT_FALSE(strategy.is_ready());
    strategy.update(quotes({{btc, 1}, {eth, 1}, {sol, 1}}));
    EXPECT_TRUE(strategy.is_ready()) << "a score that is no number is one";
    Basket never = basket_of(rows, {.rules = {}, .universe = Universe::all_of({btc, sol})});
    never.update(quotes({{btc, 1}, {eth, 1}, {sol, 1}}));
    EXPECT_FALSE(never.is_ready());
    try {
        strategy.update(quotes({{eth, 1}}));
        FAIL();
    } catch (const Stopped& stopped) {
        EXPECT_TRUE(
            std::string_view(stopped.what()).starts_with("BasketStrategy: the installed strict universe"));
        EXPECT_EQ(stopped.note, "the bar lacks `BTC`");
    }
}

}  // namespace
}  // namespace torvex
