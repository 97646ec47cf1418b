#include "portfolio/portfolio.h"

#include "allocations.h"
#include "strategies/basket.h"
#include "strategies/multi_asset.h"
#include "strategies/rules.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

// What a child does on which bars (strategies/rules.h), with 1000 of its own.
struct Child {
    std::string_view name;
    std::string_view enter_long = "0", exit_long = "0", enter_short = "0";
    double size = 1.0;
    std::string_view resize = "0";
    std::optional<double> stop{}, target{};  // of a long
    Symbol symbol = btc;
};

Portfolio portfolio_of(std::initializer_list<Child> members, Portfolio::Setup setup = {}) {
    Children children;
    for (const Child& child : members) {
        SingleAssetRules rules;
        rules.longs().enter = signal(child.enter_long);
        rules.longs().exit = signal(child.exit_long);
        rules.shorts().enter = signal(child.enter_short);
        rules.rebalance = signal(child.resize);
        rules.sizing = constant_source(child.size);
        if (child.stop) rules.longs().stop = constant_source(*child.stop);
        if (child.target) rules.longs().target = constant_source(*child.target);
        children.emplace_back(std::string(child.name),
                              std::make_unique<SingleAsset>(child.symbol, rules, Joint(Book(1000))));
    }
    return Portfolio(Joint(Book(1000.0 * members.size())), std::move(children), std::move(setup));
}

double rounded(double value) { return std::round(value * 1e6) / 1e6; }

// "3: a sells 5 BTC at 100; 3: b buys 5 BTC at 100, crossed".
std::string told(const Attribution& children) {
    std::vector<std::string> lines;
    for (const auto& [child, bar, order, crossed] : children.fills) {
        std::string line = fill("{}: {} {} {} {} at {}", bar, children.names[child],
                                order.side == Side::buy ? "buys" : "sells", rounded(order.units),
                                order.symbol.str(), rounded(order.price));
        if (order.commission > 0) line += fill(" for {}", rounded(order.commission));
        if (order.kind != OrderKind::market) line += fill(", {}", text(order.kind));
        lines.push_back(crossed ? line + ", crossed" : line);
    }
    return joined(lines, "; ");
}
std::string children_of(Portfolio portfolio, std::span<const Snapshot> bars, double funds) {
    PaperWallet account(funds);
    return told(*run(portfolio, bars, account).attribution);
}

TEST(Portfolio, SharesOneOrderOutAndLetsTheChildrenTradeTheRest) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .exit_long = "010", .size = 0.5},
                                        {.name = "b", .enter_long = "010", .exit_long = "0010", .size = 0.5},
                                        {.name = "c", .enter_short = "0010", .size = 0.25}});
    PaperWallet account(3000);
    account.set_costs_for(btc, {FixedCommission{3}, {}, {}, {}});
    const RunReport report = run(portfolio, bars_of(btc, {100, 100, 100, 100}), account);
    EXPECT_EQ(told(report), "1: buy 5 BTC at 100, market 0; 3: sell 7.5 BTC at 100, market 1");
    EXPECT_EQ(told(*report.attribution),
              "1: a buys 5 BTC at 100 for 3; "
              "2: a sells 5 BTC at 100, crossed; 2: b buys 5 BTC at 100, crossed; "
              "3: b sells 5 BTC at 100 for 2; 3: c sells 2.5 BTC at 100 for 1");
}

// A share of the account is worth other units at the open, and so is the part of each who asked for one.
TEST(Portfolio, SharesANewPriceOutByWhatEachAskedFor) {
    const Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10"},
                                              {.name = "b", .enter_long = "10"},
                                              {.name = "c", .enter_short = "10", .size = 0.5}});
    EXPECT_EQ(children_of(portfolio, bars_of(btc, {100, 110}), 3000),
              "1: a buys 9.090909 BTC at 110; 1: b buys 9.090909 BTC at 110; 1: c sells 4.545455 BTC at 110");
}

// What a sibling has lost by then is no loss of the child's own.
TEST(Portfolio, SizesAChildByWhatItOwnsAtTheOpen) {
    const Portfolio portfolio = portfolio_of(
        {{.name = "a", .enter_long = "010", .size = 0.5}, {.name = "b", .enter_long = "10", .symbol = eth}});
    const std::vector<Snapshot> bars{quotes({{btc, 200}, {eth, 100}}), quotes({{btc, 200}, {eth, 100}}),
                                     quotes({{btc, 200}, {eth, 80}})};
    EXPECT_EQ(children_of(portfolio, bars, 2000), "1: b buys 10 ETH at 100; 2: a buys 2.5 BTC at 200");
}

TEST(Portfolio, EndsWhatItsChildrenHoldAgainstEachOther) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10"},
                                        {.name = "b", .enter_short = "10"},
                                        {.name = "c", .enter_long = "10", .size = 0.5, .symbol = eth}});
    const std::vector<Snapshot> bars(3, quotes({{btc, 100}, {eth, 50}}));
    PaperWallet account(3000);
    account.set_costs_for(eth, {FixedCommission{3}, {}, {}, {}});
    SnapshotSource source(bars);
    const RunReport report = drive(portfolio, source, account, {.closeout = {.flattens = true}});
    EXPECT_EQ(
        told(*report.attribution),
        "1: c buys 10 ETH at 50 for 3; 1: a buys 10 BTC at 100, crossed; 1: b sells 10 BTC at 100, crossed; "
        "2: c sells 10 ETH at 50 for 3; "
        "2: a sells 10 BTC at 100, crossed; 2: b buys 10 BTC at 100, crossed");
    EXPECT_TRUE(portfolio.owned_positions().empty());
    const auto& equity = report.attribution->equity;
    EXPECT_EQ(std::vector(equity.end() - 3, equity.end()), (std::vector{1000.0, 1000.0, 994.0}));
    EXPECT_EQ(report.equity_curve.back(), 2994);
}

// A closeout drops what has been asked for on its bar, whoever would have filled it.
TEST(Portfolio, OpensNothingAfterItsEnd) {
    Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "010"}, {.name = "b", .enter_short = "010"}});
    PaperWallet account(2000);
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100});
    SnapshotSource source(bars);
    drive(portfolio, source, account, {.closeout = {.flattens = true}});
    EXPECT_EQ(told(*run(portfolio, bars, account).attribution), "");
}

// What a closeout opens while no child holds any is nobody's, and no child pays for its end.
TEST(Portfolio, KeepsWhatNoChildHoldsApart) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "0010"}, {.name = "b"}});
    PaperWallet account(2000);
    const auto part = [&](const Closeout& closeout) {
        const std::vector<Snapshot> bars = bars_of(btc, {100, 100});
        SnapshotSource source(bars);
        return told(*drive(portfolio, source, account, {.closeout = closeout}).attribution);
    };
    EXPECT_EQ(part({.targets = {{btc, 5}}}), "");
    EXPECT_EQ(portfolio.owned_positions().at(0).units, 5);
    EXPECT_EQ(part({}), "1: a buys 10 BTC at 100");
    EXPECT_EQ(account.position(btc).units, 15);
    EXPECT_EQ(part({.flattens = true}), "1: a sells 10 BTC at 100");
    EXPECT_TRUE(portfolio.owned_positions().empty());
}

// The state of a run that was killed knows nothing of its last orders. Once it goes on, they have filled.
TEST(Portfolio, BuysNothingTwiceAfterItWasKilled) {
    for (const bool is_asked_anew : {true, false}) {
        Portfolio portfolio =
            portfolio_of({{.name = "a", .enter_long = is_asked_anew ? "10" : "00"}, {.name = "b"}});
        PaperWallet account(2000);
        account.update(btc, flat(100));
        account.set_position({btc, 12});
        for (const Fill& fill : account.update(btc, flat(100))) portfolio.on_fill(fill);
        const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 100});
        const RunReport report = run(portfolio, bars, account);
        EXPECT_EQ(account.position(btc).units, is_asked_anew ? 10 : 0);
        EXPECT_EQ(told(*report.attribution), is_asked_anew ? "1: a buys 10 BTC at 100" : "");
    }
}

// Though a child asks for something on each bar.
TEST(Portfolio, SellsWhatIsNobodysBesideAChildThatResizes) {
    const auto built = [] {
        return portfolio_of({{.name = "a", .enter_long = "1", .size = 0.5, .resize = "1"}, {.name = "b"}});
    };
    Portfolio before = built(), after = built();
    PaperWallet account(5000);
    run(before, bars_of(btc, {100, 100}), account);
    std::string state = before.save_state().write();
    const std::string_view nothing = R"("unclaimed":{"cash":0.0,"positions":{}})";
    state.replace(state.find(nothing), nothing.size(), R"("unclaimed":{"cash":-2000,"positions":{"BTC":20}})");
    ASSERT_TRUE(after.load_state(*parse_json(state)));
    account.set_position({btc, 25});
    account.update(btc, flat(100));
    EXPECT_EQ(told(run(after, bars_of(btc, {110, 120, 130}), account)),
              "1: sell 20.416667 BTC at 120, market 3; 2: sell 0.176282 BTC at 130, market 4");
    EXPECT_DOUBLE_EQ(account.position(btc).units, after.owned_positions()[0].units);
}

TEST(Portfolio, GoesOnWhileAChildHasNoReading) {
    Basket::Setup setup{.rules =
                            [](const Scope&) {
                                BasketRules rules;
                                rules.score = source({1, 1, none, none, 1});
                                return rules;
                            },
                        .universe = Universe::all_of({btc})};
    Children children;
    children.emplace_back("blind", std::make_unique<Basket>(Joint(Book(1000)), setup));
    SingleAssetRules rules;
    rules.longs().enter = signal("10");
    rules.longs().exit = signal("0010");
    children.emplace_back("trades", std::make_unique<SingleAsset>(btc, rules, Joint(Book(1000))));
    const Portfolio portfolio(Joint(Book(2000)), children, {});
    EXPECT_EQ(children_of(portfolio, bars_of(btc, {100, 100, 100, 100}), 2000),
              "1: trades buys 10 BTC at 100; 3: trades sells 10 BTC at 100");
}

TEST(Portfolio, GivesAFillToTheOrderThatItCarries) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .resize = "0001"}, {.name = "b"}});
    PaperWallet account(2000);
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 200, 200});
    run(portfolio, bars, account);
    portfolio.on_reject({OrderId{99}, btc, WalletError::venue_failure, OrderKind::stop});
    const auto inner = [&](std::string_view key) { return portfolio.save_state()["inner"][key].write(); };
    EXPECT_TRUE(inner("pending").contains("BTC")) << "what is refused is another order";

    // Somebody closes the account before the order of the last bar fills.
    for (const Fill& fill : account.flatten()) portfolio.on_fill(fill);
    EXPECT_EQ(inner("ledgers"), R"([{"cash":2000.0,"positions":{}},{"cash":1000.0,"positions":{}}])");
    EXPECT_EQ(inner("pending"), "{}");
    EXPECT_EQ(inner("owners"), "{}");
}

TEST(Portfolio, JudgesTheRequestsOfABarTogether) {
    const auto rules = [](const Scope& scope) {
        TradeRules rules;
        rules.longs().enter = signal(scope.symbol == eth ? "10" : "010");
        rules.longs().exit = signal(scope.symbol == eth ? "010" : "0");
        return rules;
    };
    Children children;
    children.emplace_back("rotates", std::make_unique<MultiAsset>(Joint(Book(1000)), rules));
    children.emplace_back("waits", std::make_unique<SingleAsset>(btc, SingleAssetRules(), Joint(Book(1000))));
    const std::vector<Snapshot> bars(4, quotes({{btc, 100}, {eth, 50}}));
    EXPECT_EQ(children_of({Joint(Book(2000)), children, {}}, bars, 2000),
              "1: rotates buys 20 ETH at 50; 2: rotates sells 20 ETH at 50; 2: rotates buys 10 BTC at 100");
}

// After the price has doubled, the child that holds has 2000 and must give 500 of that.
TEST(Portfolio, BringsTheCapitalBackToTheWeights) {
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 200, 200, 200, 200});
    const std::tuple<const char*, Child, std::string> cases[] = {
        {"scaled down", {.name = "a", .enter_long = "10"}, "4: a sells 2.5 BTC at 200"},
        {"an exit stays one",
         {.name = "a", .enter_long = "10", .exit_long = "00010"},
         "4: a sells 10 BTC at 200"},
        {"a turn stays one",
         {.name = "a", .enter_long = "10", .enter_short = "00010"},
         "4: a sells 17.5 BTC at 200"},
        {"the smaller size wins",
         {.name = "a", .enter_long = "10", .resize = "00010"},
         "4: a sells 2.5 BTC at 200"},
    };
    for (const auto& [name, child, expected] : cases) {
        EXPECT_EQ(children_of(portfolio_of({child, {.name = "b"}}, {.rebalance = signal("00010")}), bars, 2000),
                  "1: a buys 10 BTC at 100; " + expected)
            << name;
    }
}

// What a child owes stays owed. Or it would buy back what it has sold for its siblings.
TEST(Portfolio, BringsTheCapitalOfChildrenThatResizeToTheWeights) {
    Portfolio portfolio = portfolio_of(
        {{.name = "a", .enter_long = "10", .resize = "1"},
         {.name = "b", .enter_long = "10", .resize = "1", .symbol = eth}},
        {.moving_weights = {{constant_source(3), constant_source(1)}}, .rebalance = signal("0010")});
    PaperWallet account(2000);
    const RunReport report = run(portfolio, std::vector(7, quotes({{btc, 100}, {eth, 50}})), account);
    EXPECT_EQ(
        told(*report.attribution),
        "1: a buys 10 BTC at 100; 1: b buys 20 ETH at 50; 3: b sells 10 ETH at 50; 4: a buys 5 BTC at 100");
    const auto last = [](const std::vector<double>& rows) { return std::vector(rows.end() - 2, rows.end()); };
    EXPECT_EQ(last(report.attribution->equity), (std::vector{1500.0, 500.0}));
    EXPECT_EQ(last(report.attribution->moved), (std::vector{500.0, -500.0}));
}

// A child that owes money itself borrows what it gives, as far as it may, and sells once what it then can't hold.
TEST(Portfolio, BringsBorrowedCapitalToTheWeights) {
    std::vector<Snapshot> bars;
    for (int bar = 0; bar < 20; ++bar) bars.push_back(quotes({{btc, bar < 3 ? 100.0 : 120.0}, {eth, 50}}));
    const auto told_of = [&](const char* resize) {
        const Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .resize = resize},
                                                  {.name = "b", .enter_long = "10", .symbol = eth}},
                                                 {.rebalance = signal("00000100010001")});
        PaperWallet account = wallet_with(2000, {.leverage = 2});
        const std::unique_ptr<Strategy> clone = portfolio.clone();
        const RunReport report = run(*clone, bars, account);
        EXPECT_EQ(report.attribution->equity_of(0, 19), 1200);
        EXPECT_EQ(report.attribution->equity_of(1, 19), 1200);
        return told(*report.attribution);
    };
    const std::string held = "1: a buys 20 BTC at 100; 1: b buys 40 ETH at 50";
    EXPECT_EQ(told_of("0"), held);
    EXPECT_EQ(told_of("1"), held + "; 3: a buys 3.333333 BTC at 120; 6: a sells 3.333333 BTC at 120");
}

// Prices have brought both above their limits, and one has lost 2 more than the other.
TEST(Portfolio, SellsNoMoreThanWhatAChildGives) {
    const Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_short = "10"}, {.name = "b", .enter_long = "10", .symbol = eth}},
                     {.rebalance = signal("0001")});
    const std::vector<Snapshot> bars{quotes({{btc, 100}, {eth, 50}}), quotes({{btc, 100}, {eth, 50}}),
                                     quotes({{btc, 110}, {eth, 44.9}}), quotes({{btc, 110}, {eth, 44.9}}),
                                     quotes({{btc, 110}, {eth, 44.9}})};
    EXPECT_EQ(children_of(portfolio, bars, 2000),
              "1: a sells 10 BTC at 100; 1: b buys 20 ETH at 50; 4: a buys 0.011111 BTC at 110");
}

// Though the shares leave a rounding of what it is due.
TEST(Portfolio, LetsAChildInvestWhatARebalanceGivesIt) {
    const Portfolio portfolio = portfolio_of(
        {{.name = "a", .enter_long = "10", .size = 0.5, .resize = "0010"}, {.name = "b"}, {.name = "c"}},
        {.moving_weights = {{constant_source(6), constant_source(1), constant_source(2)}},
         .rebalance = signal("0010")});
    EXPECT_EQ(children_of(portfolio, bars_of(btc, {100, 100, 100, 100}), 3000),
              "1: a buys 5 BTC at 100; 3: a buys 5 BTC at 100");
}

// Whoever trades day by day has a report for each, and perhaps closes something in between.
TEST(Portfolio, TellsOfAllThatIsMovedInOneReportOrTheNext) {
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 200, 200});
    for (const std::size_t cut : {0, 1, 2, 3}) {
        double moved = 0.0;
        Json state;
        PaperWallet account(2000);
        for (const auto part :
             {std::span(bars).first(cut), std::span(bars).first(0), std::span(bars).subspan(cut)}) {
            Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .size = 0.5}, {.name = "b"}},
                                               {.rebalance = signal("0010")});
            ASSERT_TRUE(state.is_null() || portfolio.load_state(state));
            SnapshotSource source(part);
            const RunReport report = drive(portfolio, source, account, {.closeout = {.targets = {{eth, 0.0}}}});
            if (!part.empty()) moved += report.attribution->moved.back();
            state = portfolio.save_state();
        }
        EXPECT_EQ(moved, 250) << cut;
    }
}

// Each bar takes a tenth of what is held, of which no fill tells.
TEST(Portfolio, SizesItsChildrenByWhatCarryHasLeft) {
    Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "10", .resize = "0001"}, {.name = "b", .enter_long = "10"}});
    PaperWallet account = wallet_with(2000, {.bar_year_fraction = 0.1});
    account.set_costs_for(btc, {.carry = AnnualRate{1.0, {}, {}}});
    EXPECT_EQ(told(*run(portfolio, bars_of(btc, {100, 100, 100, 100, 100}), account).attribution),
              "1: a buys 10 BTC at 100; 1: b buys 10 BTC at 100; 4: a sells 3 BTC at 100");
}

// Though the account holds nothing, and nobody asks for anything.
TEST(Portfolio, ChargesOnEveryBarForWhatItsChildrenHoldAgainstEachOther) {
    Children children;
    for (const Side side : kSides) {
        SingleAssetRules rules;
        rules.on(side).enter = constant_signal(true);
        children.emplace_back("", std::make_unique<SingleAsset>(btc, rules, Joint(Book(1000))));
    }
    Portfolio portfolio(Joint(Book(2000)), std::move(children), {});
    PaperWallet account = wallet_with(2000, {.bar_year_fraction = 0.01});
    account.set_costs_for(btc, {.carry = AnnualRate{{}, 1.0, {}}});
    account.begin_run({});
    const std::vector<Snapshot> bars(12, quotes({{btc, 100}}));
    const std::vector<double> equity = run(portfolio, bars, account).attribution->equity;
    EXPECT_EQ(std::vector(equity.end() - 2, equity.end()), (std::vector{950.0, 1050.0}));
}

// Each child keeps what it earns while the weights are what the children are worth, which the clone has to read
// in books of its own.
TEST(Portfolio, ClonesTheBooksOfItsChildrenWithTheWeightsThatReadThem) {
    const Joint<Book> first(Book(1000)), second(Book(1000));
    SingleAssetRules rules;
    rules.longs().enter = signal("10");
    Children children;
    children.emplace_back("a", std::make_unique<SingleAsset>(btc, rules, first));
    children.emplace_back("b", std::make_unique<SingleAsset>(eth, SingleAssetRules(), second));
    const Portfolio portfolio(
        Joint(Book(2000)), std::move(children),
        {.moving_weights = {{equity_of(first), equity_of(second)}}, .rebalance = signal("0001")});

    const std::unique_ptr<Strategy> clone = portfolio.clone();
    PaperWallet account(2000);
    const RunReport report = run(*clone, bars_of(btc, {100, 100, 200, 200, 200, 200}), account);
    EXPECT_EQ(told(*report.attribution), "1: a buys 10 BTC at 100");
    EXPECT_EQ(first->equity(), 1000);
}

TEST(Portfolio, IsBroughtBackFromOutside) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10"}, {.name = "b"}});
    PaperWallet account(2000);
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 200, 200});
    run(portfolio, std::span(bars).first(3), account);
    const std::vector<Symbol> held_out{btc}, nothing;
    for (const auto& [symbols, expected] :
         {std::pair{&held_out, ""}, {&nothing, "0: a sells 2.5 BTC at 200"}}) {
        portfolio.force_rebalance(symbols);
        portfolio.trade(account);
        portfolio.force_rebalance(nullptr);
        EXPECT_EQ(told(*run(portfolio, std::span(bars).last(1), account).attribution), expected);
    }
}

// A paper account has one stop and one take-profit on a symbol, for what its user holds once the run has ended.
TEST(Portfolio, LeavesTheTriggersThatThePriceReachesFirst) {
    for (const auto& [price, expected] : {std::pair(85, "sell 20 BTC at 85, stop 0"),
                                          {79, "sell 20 BTC at 79, stop 0"},
                                          {135, "sell 20 BTC at 135, take_profit 0"}}) {
        Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .stop = 80, .target = 130},
                                            {.name = "b", .enter_long = "10", .stop = 90, .target = 140},
                                            {.name = "c", .enter_long = "10", .stop = 90, .target = 130}});
        PaperWallet account(3000);
        run(portfolio, bars_of(btc, {100, 100, 100}), account);
        std::vector<Fill> fills = account.update(btc, flat(price));
        for (Fill& fill : fills) fill.id = {};
        EXPECT_EQ(told(fills), expected);
    }
}

TEST(Portfolio, ReportsWhatItsChildrenWereRefused) {
    const auto refusals = [](std::initializer_list<Child> children) {
        Portfolio portfolio = portfolio_of(children);
        PaperWallet account(2000);
        std::string refusals;
        for (const auto& [bar, refused] : run(portfolio, bars_of(btc, {0, 0, 100}), account).rejections) {
            refusals += fill("{}: {} {}; ", bar, refused.symbol.str(), text(refused.error));
        }
        return refusals;
    };
    const Child child{.name = "a", .enter_long = "110"};
    EXPECT_EQ(refusals({child, {.name = "b"}}), refusals({child}));
    EXPECT_NE(refusals({child}), "");
}

// What the account does fill is one child's exit, and another gets nothing of the short that he wants.
TEST(Portfolio, TellsWhoGetsNothingOfAFill) {
    Portfolio portfolio = portfolio_of({{.name = "a"}, {.name = "b"}});
    ASSERT_TRUE(portfolio.load_state(*parse_json(
        R"({"inner":{"ledgers":[{"cash":0,"positions":{"BTC":4}},{"cash":900,"positions":{}}],"pending":{"BTC":
            {"symbol":"BTC","legs":[[0,-4,5],[1,-9,6]],"market_delta":-13}}}})")));
    Fill cut = filled(btc, -4, 100);
    cut.requested_units = 13;
    portfolio.on_fill(cut);
    EXPECT_EQ(told(portfolio.take_attribution()), "0: a sells 4 BTC at 100");
    const std::vector<Rejection> rejections = portfolio.take_rejections();
    ASSERT_EQ(rejections.size(), 1u);
    EXPECT_EQ(rejections[0].error, WalletError::exposure_limit);
}

// Once the difference had added up over many fills, the account would refuse the next turn.
TEST(Portfolio, HoldsWhatTheAccountDoesToTheLastDigit) {
    Portfolio portfolio = portfolio_of({{.name = "a"}, {.name = "b"}});
    ASSERT_TRUE(portfolio.load_state(*parse_json(
        R"({"inner":{"pending":{"BTC":{"symbol":"BTC","legs":[[0,1,5],[1,2,6]],"market_delta":3}}}})")));
    Fill fitted = filled(btc, 2.999999992, 100);
    fitted.requested_units = 3;
    portfolio.on_fill(fitted);
    EXPECT_DOUBLE_EQ(portfolio.owned_positions()[0].units, 2.999999992);
}

// As each would alone, though their positions are one on the account.
TEST(Portfolio, LetsEachChildOutAtItsOwnLevel) {
    const Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .stop = 95},
                                              {.name = "b", .enter_long = "10", .stop = 90},
                                              {.name = "c", .enter_long = "10", .stop = 95, .target = 104},
                                              {.name = "d", .enter_long = "10", .stop = 50, .target = 103},
                                              {.name = "e", .enter_short = "10", .size = 5}});
    const Snapshot quiet = quotes({{btc, 100}}), wild = quotes({{btc, bar(100, 105, 85, 88)}});
    const std::string told = children_of(portfolio, std::vector{quiet, quiet, wild}, 5000);
    EXPECT_EQ(told.substr(told.find("2: ")),
              "2: a sells 10 BTC at 95, stop; 2: b sells 10 BTC at 90, stop; 2: c sells 10 BTC at 95, stop; "
              "2: d sells 10 BTC at 103, take_profit");
}

// The bear's short has outgrown what the account as a whole could carry.
TEST(Portfolio, LetsAChildOutThoughItsSiblingsHoldTooMuch) {
    const Portfolio portfolio = portfolio_of(
        {{.name = "bear", .enter_short = "10"}, {.name = "bull", .enter_long = "10", .exit_long = "001"}},
        {.weights = {2, 1}});
    EXPECT_EQ(children_of(portfolio, bars_of(btc, {100, 100, 140, 140}), 2000),
              "1: bear sells 13.333333 BTC at 100; 1: bull buys 6.666667 BTC at 100; "
              "3: bull sells 6.666667 BTC at 140");
}

// The account sells in place of the purchase that the children want together.
TEST(Portfolio, KeepsTheSidesOfItsChildrenWhereTheAccountIsCut) {
    Portfolio portfolio = portfolio_of({{.name = "up"}, {.name = "down"}});
    ASSERT_TRUE(portfolio.load_state(*parse_json(
        R"({"inner":{"ledgers":[{"cash":0,"positions":{"BTC":10}},{"cash":9,"positions":{"BTC":-5}}],"pending":{"BTC":
            {"symbol":"BTC","legs":[[0,20,5],[1,-10,6]],"market_delta":10}}}})")));
    Fill cut = filled(btc, -5, 100);
    cut.requested_units = 10;
    portfolio.on_fill(cut);
    EXPECT_EQ(told(portfolio.take_attribution()), "0: up buys 5 BTC at 100; 0: down sells 10 BTC at 100");
}

// An order must neither trade what siblings hold, nor be refused again and again for want of its costs. Nobody pays those
// out of what is his siblings'.
// A venue can have no more for an order. What the account is still short of is the child's who leaves, and not his sibling's.
TEST(Portfolio, TurnsNobodyRoundWhereASiblingHasNotLeftToTheEnd) {
    Portfolio portfolio = portfolio_of({{.name = "bear"}, {.name = "bull"}});
    ASSERT_TRUE(portfolio.load_state(*parse_json(
        R"({"inner":{"ledgers":[{"cash":0,"positions":{"BTC":-70}},{"cash":0,"positions":{"BTC":40}}],"pending":{"BTC":
            {"symbol":"BTC","legs":[[0,70,5]],"market_delta":70}}}})")));
    Fill cut = filled(btc, 20, 100);
    cut.requested_units = 70;
    portfolio.on_fill(cut);
    EXPECT_EQ(told(portfolio.take_attribution()), "0: bear buys 60 BTC at 100; 0: bull sells 40 BTC at 100");
}

TEST(Portfolio, BuysBesideWhatSiblingsHold) {
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 100, 150});
    const Child holds{.name = "a", .enter_long = "10"};
    const auto told_of = [&](const Child& buyer) {
        Portfolio portfolio = portfolio_of({holds, buyer});
        PaperWallet account(2000);
        account.set_costs_for(btc, {PercentageCommission{0.001}, {}, {}, {}});
        return told(*run(portfolio, bars, account).attribution);
    };
    const std::string held = "1: a buys 9.99 BTC at 100 for 0.999; ";
    EXPECT_EQ(told_of({.name = "b", .enter_long = "0010", .size = 0.1}),
              held + "3: b buys 0.666667 BTC at 150 for 0.1");
    EXPECT_EQ(told_of({.name = "b", .enter_long = "0010"}), held + "3: b buys 6.66 BTC at 150 for 0.999");
}

// There is hardly any room left, and the price trebles before the order fills: the account's share of it would be fewer
// units than a sibling holds already.
TEST(Portfolio, MakesNoSellerOfABuyer) {
    const Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10"},
                                              {.name = "b", .enter_long = "010", .size = 0.6},
                                              {.name = "c", .enter_long = "10", .symbol = eth}});
    const std::vector<Snapshot> bars{quotes({{btc, 100}, {eth, 100}}), quotes({{btc, 100}, {eth, 100}}),
                                     quotes({{btc, 300}, {eth, 100}})};
    EXPECT_EQ(children_of(portfolio, bars, 3000),
              "1: a buys 10 BTC at 100; 1: c buys 10 ETH at 100; 2: b buys 2 BTC at 300");
}

// It costs its siblings no more, and trades again with what they give it.
TEST(Portfolio, ClosesAChildThatHasNothingLeft) {
    const Portfolio portfolio =
        portfolio_of({{.name = "a"}, {.name = "b", .enter_short = "1"}}, {.rebalance = signal("000010")});
    EXPECT_EQ(children_of(portfolio, bars_of(btc, {100, 100, 250, 250, 250, 250}), 2000),
              "1: b sells 10 BTC at 100; 3: b buys 10 BTC at 250; 5: b sells 1 BTC at 250");
}

// What a sibling has lost is its own. But where the user holds something beside them, the account still has to carry it all,
// and nothing is sold from whoever asks for a little more.
TEST(Portfolio, LeavesItsRoomToEachChild) {
    const Child buyer{.name = "a", .enter_long = "10", .size = 0.5, .resize = "0010"};
    const Snapshot before = quotes({{btc, 100}, {eth, 100}}), after = quotes({{btc, 80}, {eth, 160}});
    const std::vector bars{before, before, after, after};
    PaperWallet account(2000), users(1000);
    Portfolio with_loser = portfolio_of({buyer, {.name = "b", .enter_short = "10", .symbol = eth}});
    EXPECT_EQ(
        told(run(with_loser, bars, account)),
        "1: sell 10 ETH at 100, market 1; 1: buy 5 BTC at 100, market 0; 3: buy 0.625 BTC at 80, market 2");

    hold(users, eth, -5, 100);
    users.begin_run({});
    Portfolio beside_user = portfolio_of({buyer, {.name = "b"}});
    const RunReport report = run(beside_user, bars, users);
    EXPECT_EQ(told(report), "1: buy 5 BTC at 100, market 1");
    ASSERT_EQ(report.rejections.size(), 1u);
    EXPECT_EQ(report.rejections[0].rejection.error, WalletError::exposure_limit);
}

// One child takes over from another at the open, and its stop is for that, too.
TEST(Portfolio, GuardsWhatAChildHasJustTakenOver) {
    SingleAssetRules leaves, grows;
    leaves.longs().enter = signal("10");
    leaves.longs().exit = grows.rebalance = signal("010");
    grows.longs() = {.enter = signal("10"), .stop = constant_source(90)};
    grows.sizing = source({0.5, 1.0});
    Children both;
    for (const auto& [name, rules] : {std::pair("a", leaves), std::pair("b", grows)}) {
        both.emplace_back(name, std::make_unique<SingleAsset>(btc, rules, Joint(Book(1000))));
    }
    const Snapshot quiet = quotes({{btc, 100}}), fall = quotes({{btc, bar(100, 100, 80, 95)}});
    EXPECT_EQ(children_of({Joint(Book(2000)), both, {}}, std::vector{quiet, quiet, fall, quiet}, 2000),
              "1: a buys 10 BTC at 100; 1: b buys 5 BTC at 100; "
              "2: a sells 10 BTC at 100; 2: b buys 5 BTC at 100; 2: b sells 10 BTC at 90, stop");
}

TEST(Portfolio, TakesTheTriggersOfWhoIsOutAway) {
    const Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "10", .exit_long = "0010", .stop = 90},
                      {.name = "b", .enter_long = "10"}});
    EXPECT_EQ(children_of(portfolio, bars_of(btc, {100, 100, 100, 100, 80}), 2000),
              "1: a buys 10 BTC at 100; 1: b buys 10 BTC at 100; 3: a sells 10 BTC at 100");
}

// The symbol has no bar when its order should fill, and a sibling asks for it meanwhile.
TEST(Portfolio, TakesWaitingRequestsAlong) {
    std::vector<Snapshot> bars = bars_of(btc, {100, 100, 100, 100});
    bars[1] = quotes({{eth, 50}});
    for (const char* script : {"10", "110"}) {
        Portfolio portfolio =
            portfolio_of({{.name = "a", .enter_long = script}, {.name = "b", .enter_long = "010"}});
        PaperWallet account(2000);
        EXPECT_EQ(told(run(portfolio, bars, account)), "2: buy 20 BTC at 100, market 1") << script;
    }

    // Somebody withdraws the order before its bar: it must not come back with that of a sibling.
    Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "10"}, {.name = "b", .enter_long = "0010"}});
    PaperWallet account(2000);
    run(portfolio, std::span(bars).first(1), account);
    account.flatten();
    std::swap(bars[1], bars[2]);
    EXPECT_EQ(told(run(portfolio, std::span(bars).last(3), account)), "2: buy 10 BTC at 100, market 1");
}

// What the children trade with each other waits for a bar of its symbol, too.
TEST(Portfolio, LetsNobodyTradeOnABarWithoutTheSymbol) {
    std::vector<Snapshot> bars = bars_of(btc, {100, 100, 100, 110});
    bars[2] = quotes({{eth, 50}});
    const Child leaving{.name = "a", .enter_long = "10", .exit_long = "010"};
    EXPECT_EQ(children_of(portfolio_of({leaving, {.name = "b", .enter_long = "010"}}), bars, 2000),
              "1: a buys 10 BTC at 100; 3: a sells 10 BTC at 110; 3: b buys 9.090909 BTC at 110");
}

// A rebalance makes positions smaller, and one of them is to be left once its symbol has a bar.
TEST(Portfolio, LosesNoExitThatWaitsWhileItRebalances) {
    std::vector<Snapshot> bars = bars_of(btc, {100, 100, 200, 200, 200});
    bars[3] = quotes({{eth, 50}});
    const Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "10", .exit_long = "0010"}, {.name = "b", .symbol = eth}},
                     {.rebalance = signal("00010")});
    EXPECT_EQ(children_of(portfolio, bars, 2000), "1: a buys 10 BTC at 100; 4: a sells 10 BTC at 200");
}

TEST(Portfolio, LetsAChildOutWhenASiblingCanNotPay) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10", .exit_long = "0010", .size = 0.5},
                                        {.name = "b", .enter_long = "0010"}});
    PaperWallet account(2000);
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 100, 100});
    run(portfolio, std::span(bars).first(3), account);
    portfolio.take_attribution();
    const auto told_after_refusal = [&](Portfolio portfolio, std::optional<Fill> stop) {
        if (stop) portfolio.on_fill(*stop);
        portfolio.on_reject({OrderId{1}, btc, WalletError::insufficient_funds, OrderKind::market});
        portfolio.update(bars[3]);
        return told(portfolio.take_attribution());
    };
    EXPECT_EQ(told_after_refusal(portfolio, {}),
              "0: a sells 5 BTC at 100, crossed; 0: b buys 5 BTC at 100, crossed");

    // The same bar may have closed the position already: an account tells its fills before its refusals.
    Fill stop = filled(btc, -5, 90);
    stop.kind = OrderKind::stop;
    EXPECT_EQ(told_after_refusal(portfolio, stop), "0: a sells 5 BTC at 90, stop");
}

TEST(Portfolio, IsWorthNothingAfterARuin) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "10"},
                                        {.name = "b", .enter_long = "10"},
                                        {.name = "c", .enter_long = "001", .symbol = eth},
                                        {.name = "d", .enter_short = "001", .symbol = eth}});
    PaperWallet account = wallet_with(4000, {.leverage = 8});
    std::vector<Snapshot> bars;
    for (const double price : {100, 100, 70, 100}) bars.push_back(quotes({{btc, price}, {eth, 50}}));
    const RunReport report = run(portfolio, bars, account);
    ASSERT_EQ(report.ruin_bar, 2);
    EXPECT_EQ(told(*report.attribution),
              "1: a buys 80 BTC at 100; 1: b buys 80 BTC at 100; "
              "2: a sells 80 BTC at 70; 2: b sells 80 BTC at 70; "
              "3: c buys 160 ETH at 50, crossed; 3: d sells 160 ETH at 50, crossed");
    std::vector<double> expected(8, 1000);
    expected.resize(16);
    EXPECT_EQ(report.attribution->equity, expected);
}

TEST(Portfolio, SavesWhatTheChildrenAreAboutToTradeWithEachOther) {
    const auto built = [] {
        return portfolio_of(
            {{.name = "a", .enter_long = "10", .exit_long = "010"}, {.name = "b", .enter_long = "010"}});
    };
    Portfolio before = built(), after = built();
    PaperWallet account(2000);
    const std::vector<Snapshot> bars = bars_of(btc, {100, 100, 100});
    run(before, std::span(bars).first(2), account);
    ASSERT_TRUE(after.load_state(*parse_json(before.save_state().write())));
    EXPECT_EQ(told(*run(after, std::span(bars).last(1), account).attribution),
              "0: a sells 10 BTC at 100, crossed; 0: b buys 10 BTC at 100, crossed");
}

// Older states know neither the order of the account nor that the children trade with each other beside it.
TEST(Portfolio, ReadsOlderStates) {
    const auto resumed = [](const char* legs, double delta) {
        Portfolio portfolio = portfolio_of({{.name = "a"}, {.name = "b"}});
        const std::string flow = fill(R"({"symbol":"BTC","legs":[{}],"market_delta":{}})", legs, delta);
        const Json state = *parse_json(fill(R"({"inner":{"marks":{"BTC":90},"pending":{"BTC":{}}}})", flow));
        EXPECT_TRUE(portfolio.load_state(state));
        if (delta != 0.0) portfolio.on_fill(filled(btc, delta, 100));
        portfolio.update(quotes({{btc, 100}}));
        return told(portfolio.take_attribution());
    };
    EXPECT_EQ(resumed("[0,2,5],[1,1,6]", 3), "0: a buys 2 BTC at 100; 0: b buys 1 BTC at 100");
    EXPECT_EQ(resumed("[0,2,5],[1,-2,6]", 0),
              "0: a buys 2 BTC at 100, crossed; 0: b sells 2 BTC at 100, crossed");

    Portfolio rebalanced = portfolio_of({{.name = "a"}, {.name = "b"}});
    ASSERT_TRUE(rebalanced.load_state(*parse_json(R"({"inner":{"dues":[0,0],"owing":[-5,5]}})")));
    EXPECT_EQ(rebalanced.save_state()["inner"]["dues"].write(), "[-5.0,5.0]");
}

TEST(Portfolio, BeginsAnewAfterAReset) {
    Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "1", .stop = 50}, {.name = "b", .enter_short = "01"}});
    const std::string fresh = portfolio.save_state().write();
    PaperWallet account(2000);
    run(portfolio, bars_of(btc, {100, 100, 100}), account);
    ASSERT_NE(portfolio.save_state().write(), fresh);
    portfolio.reset();
    EXPECT_EQ(portfolio.save_state().write(), fresh);
}

TEST(Portfolio, KeepsItsStateSmall) {
    Portfolio portfolio = portfolio_of({{.name = "a", .enter_long = "1", .stop = 50}, {.name = "b"}});
    PaperWallet account(2000);
    const std::vector<Snapshot> bars = bars_of(btc, std::vector(1000, 100.0));
    run(portfolio, std::span(bars).first(10), account);
    const std::size_t size = portfolio.save_state().write().size();
    run(portfolio, bars, account);
    EXPECT_LT(portfolio.save_state().write().size(), size + 40);
}

TEST(Portfolio, RefusesTheStateOfAnother) {
    const std::pair<const char*, const char*> cases[] = {
        {"5", "portfolio: expected a state object, got 5"},
        {R"({"inner":[]})", "inner > portfolio inner: expected a state object, got []"},
        {R"({"inner":{"ledgers":[{"positions":{}}]}})", "inner > ledgers: missing field `cash`"},
        {R"({"inner":{"ledgers":[{"cash":1,"positions":{}}]}})",
         "inner > the state is not one of these 2 children"},
        {R"({"inner":{"resting":[{"symbol":"BTC","owner":3,"units":1}]}})",
         "inner > the state is not one of these 2 children"},
        {R"({"inner":{"pending":{"BTC":{"symbol":"BTC","legs":[[3,1,0]],"market_delta":1}}}})",
         "inner > the state is not one of these 2 children"},
        {R"({"inner":{"owners":{"5x":0}}})", "inner > owners: invalid value: string \"5x\", expected u64"},
        {R"({"inner":{"owners":{"5":2}}})",
         "inner > owners: invalid value: integer `2`, expected one of 2 children"},
        {R"({"bars_seen":1.5})", "bars_seen: invalid type: floating point `1.5`, expected usize"},
        {R"({"share_indicators":[1]})", "share_indicators: state has 1, this document has 0"},
        {R"({"children":[]})", "children: state has 0 children, this document has 2"},
        {R"({"children":[{"name":"b"},{"name":"a"}]})",
         "children[0]: state is for child `b` but this document has `a` at that position"},
        {R"({"children":[{"name":"a","state":5},{"name":"b"}]})",
         "children[0] `a` > single: expected a state object, got 5"},
    };
    for (const auto& [state, expected] : cases) {
        const Status status = portfolio_of({{.name = "a"}, {.name = "b"}}).load_state(*parse_json(state));
        EXPECT_EQ(status ? "loaded" : status.error().text(), expected);
    }
    EXPECT_TRUE(portfolio_of({{.name = "a"}}).load_state(Json::Object()));
}

TEST(Portfolio, AllocatesNothingOnAQuietBar) {
    Portfolio portfolio =
        portfolio_of({{.name = "a", .enter_long = "1", .stop = 50}, {.name = "b", .enter_short = "01"}});
    PaperWallet account(2000);
    run(portfolio, bars_of(btc, std::vector(100, 100.0)), account);
    SymbolBars symbol_bars;
    const Snapshot bar = quotes({{btc, 100}});
    const auto step = [&](int bars) {
        for (int i = 0; i < bars; ++i) {
            feed(portfolio, account, bar, symbol_bars);
            portfolio.update(bar);
            portfolio.trade(account);
        }
    };
    step(70);  // the record of equities has just grown
    const std::size_t before = allocations();
    step(50);
    EXPECT_EQ(allocations(), before);
}

TEST(Rebalancing, ChoosesWhatToSell) {
    const std::vector<Holding> held{{Symbol("X"), 10, 20}, {Symbol("Y"), -5, 40}, {Symbol("Z"), 2, 50}};
    const std::tuple<ScaleDown, double, const char*> cases[] = {
        {proportional, 100, "X 8, Y -4, Z 1.6"}, {proportional, 600, "X 0, Y -0, Z 0"}, {proportional, 0, ""},
        {largest_first, 250, "X 0, Y -3.75"},    {largest_first, 400, "X 0, Y -0"},     {largest_first, -1, ""},
        {largest_first, 1000, "X 0, Y -0, Z 0"},
    };
    for (const auto& [scale_down, missing, expected] : cases) {
        std::vector<std::string> told;
        for (const auto& [symbol, units] : scale_down(held, missing))
            told.push_back(fill("{} {}", symbol.str(), units));
        EXPECT_EQ(joined(told, ", "), expected) << missing;
    }
}

}  // namespace
}  // namespace torvex
