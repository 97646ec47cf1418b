// A strategy must not notice whether it trades on paper or at a venue that fills at once and in full.
#include "accounts.h"
#include "backtest/drive.h"
#include "portfolio/portfolio.h"
#include "strategies/multi_asset.h"
#include "strategies/pairs.h"
#include "strategies/rules.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

// Bars that open where the last one closed. The market passes through each stop on its way.
class Walk final : public BarSource {
public:
    Walk(Marketplace& market, std::vector<double> closes) : market_(market), closes_(std::move(closes)) {}

    BarsAhead next() override {
        if (place_ == closes_.size()) return {};
        Exchange& exchange = market_.exchange;
        const Symbol symbol = market_.symbol(0);
        const double open = exchange.prices[symbol], close = closes_[place_++];
        for (std::size_t i = 0; i < exchange.orders.size(); ++i) {
            const double level = exchange.orders[i].price;
            if (!exchange.orders[i].is_open || (level - open) * (level - close) > 0) continue;
            exchange.prices[symbol] = level;
            exchange.trade_on();
        }
        exchange.prices[symbol] = close;
        market_.network.pass(60'000);
        bar_ = quotes({{symbol, {open, std::max(open, close), std::min(open, close), close, 1}}});
        return bar_;
    }
    std::size_t size() const override { return closes_.size(); }

private:
    Marketplace& market_;
    std::vector<double> closes_;
    std::size_t place_ = 0;
    Snapshot bar_;
};

class Parity : public testing::TestWithParam<Venue> {};

TEST_P(Parity, OfPaperAndLiveAccounts) {
    Marketplace market(GetParam());
    market.exchange.parts = 0;
    market.exchange.fee_rate = 0;
    const Symbol symbol = market.symbol(0);
    SingleAssetRules rules;
    rules.longs().enter = signal("0100000010000000010");
    rules.longs().exit = signal("0000100000000000000");
    rules.rebalance = signal("0001000000010000000");
    rules.longs().stop = source({90});
    rules.sizing = source({0.5, 0.5, 0.5, 0.25});
    const std::vector<double> closes{100, 101, 104, 110, 105, 100, 99, 95, 96, 97,
                                     99,  93,  85,  80,  88,  95,  96, 97, 99, 101};

    std::string told_by[2];
    std::vector<double> equity[2];
    for (const bool is_live : {false, true}) {
        market.exchange.prices[symbol] = 100;
        SingleAsset strategy(symbol, rules, Joint(Book(100'000)));
        PaperWallet paper(100'000);
        LiveWallet live = market.open();
        Wallet& account = is_live ? static_cast<Wallet&>(live) : paper;
        account.begin_run({});
        Walk bars(market, closes);
        const RunReport report = drive(strategy, bars, account);
        for (BarFill fill : report.fills) {
            fill.fill.units = std::round(fill.fill.units * 2) / 2;  // the venues trade in lots
            fill.fill.id = {};
            told_by[is_live] += std::to_string(fill.bar) + ": " + told({fill.fill}) + "\n";
        }
        equity[is_live] = report.equity_curve;
    }
    EXPECT_EQ(told_by[1], told_by[0]);
    EXPECT_TRUE(told_by[0].contains("stop")) << told_by[0];
    ASSERT_EQ(equity[1].size(), equity[0].size());
    for (std::size_t i = 0; i < closes.size(); ++i) EXPECT_NEAR(equity[1][i], equity[0][i], 5) << i;
}

// What makes room has to go first, whatever the names, and nobody may be lent what he has not asked for.
TEST_P(Parity, OfManySymbols) {
    struct Case {
        std::array<const char*, 3> enters, exits;
        double size;
    };
    const Case cases[] = {
        {{"0010", "0000", "1000"}, {"0000", "0000", "0010"}, 1.0},  // from one coin to another
        {{"0010", "0010", "1000"}, {"0000", "0000", "0010"}, 0.5},
        {{"1000", "1000", "1000"}, {"0010", "0000", "0000"}, 1.0},  // more than there is money for
        {{"1000", "1000", "1000"}, {"0010", "0010", "0000"}, 0.4},
        {{"1000", "1000", "0110"}, {"0010", "0000", "0000"}, 0.5},  // the last comes too early at first
    };
    for (const auto& [enters, exits, size] : cases) {
        SCOPED_TRACE(testing::Message() << enters[0] << " " << size);
        std::string told_by[2];
        for (const bool is_live : {false, true}) {
            Marketplace market(GetParam());
            market.exchange.parts = 0;
            const auto rules_of = [&](const Scope& scope) {
                std::size_t number = 0;
                while (market.symbol(number) != scope.symbol) ++number;
                TradeRules rules;
                rules.longs().enter = signal(enters[number]);
                rules.longs().exit = signal(exits[number]);
                rules.sizing = source({size});
                return rules;
            };
            MultiAsset strategy(Joint(Book(100'000)), rules_of);
            PaperWallet paper(100'000);
            LiveWallet live = market.open();
            Wallet& account = is_live ? static_cast<Wallet&>(live) : paper;
            account.begin_run({});
            std::vector<Snapshot> bars;
            for (int bar = 0; bar < 4; ++bar) {
                Snapshot& snapshot = bars.emplace_back();
                for (const auto& [symbol, candle] : market.bars()) snapshot.push(symbol, {}, {candle, {}, {}});
            }
            SnapshotSource source(bars);
            for (const auto& [bar, fill] : drive(strategy, source, account).fills) {
                // Spot accounts keep some money for fees.
                told_by[is_live] +=
                    torvex::fill("{}: {} {} of 20; ", bar, fill.side == Side::buy ? "buy" : "sell",
                                 std::round(fill.units * fill.price / 5'000)) +
                    fill.symbol.str() + "\n";
            }
        }
        EXPECT_EQ(told_by[1], told_by[0]);
    }
}

// On paper the end replaces what the strategy orders on the last bar. Here that must not even go out, and what stays
// open stays guarded.
TEST_P(Parity, OfTheEndThatARunIsAskedFor) {
    const Symbol symbol(GetParam().symbols[0]);
    struct Case {
        const char *enters, *exits;
        Closeout closeout;
        const char* sent;
    };
    const Case cases[] = {
        {"10", "00", {.targets = {{symbol, 1}}}, "buy 5 market, sell 4 market, sell 1 stop"},
        {"10", "01", {.targets = {{symbol, 5}}}, "buy 5 market"},
        {"10", "01", {.flattens = true}, "buy 5 market, sell 5 market"},
        {"01", "00", {.flattens = true}, ""},
        {"01", "00", {.rebalances = true, .targets = {{symbol, 0}}}, ""},
        {"01", "00", {.rebalances = true, .targets = {{Symbol("other"), 0}}}, "buy 5 market"},
    };
    for (const auto& [enters, exits, closeout, expected] : cases) {
        Marketplace market(GetParam());
        market.exchange.parts = 0;
        SingleAssetRules rules;
        rules.longs().enter = signal(enters);
        rules.longs().exit = signal(exits);
        rules.longs().stop = source({90});
        rules.sizing = source({0.005});
        SingleAsset strategy(symbol, rules, Joint(Book(100'000)));
        LiveWallet account = market.open();
        account.begin_run({});
        Walk first(market, {100}), last(market, {100});
        drive(strategy, first, account);
        drive(strategy, last, account, {.closeout = closeout});
        std::vector<std::string> sent;
        for (const Exchange::Order& order : market.exchange.orders) {
            sent.push_back(
                fill("{} {} {}", order.side == Side::buy ? "buy" : "sell", order.units, text(order.kind)));
        }
        EXPECT_EQ(joined(sent, ", "), expected);
    }
}

// While the account can't be read, a child's exit fails, and its stop has to stay. It must not outlive the child's next
// exit, or it would sell what a sibling holds.
TEST_P(Parity, OfTheStopsOfAPortfolio) {
    Marketplace market(GetParam());
    market.exchange.parts = 0;
    const Symbol symbol = market.symbol(0);
    Children children;
    for (const bool is_guarded : {true, false}) {
        SingleAssetRules rules;
        rules.longs().enter = signal("1000");
        rules.sizing = source({0.01});
        if (is_guarded) {
            rules.longs().exit = signal("0011");
            rules.longs().stop = source({90});
        }
        children.emplace_back(is_guarded ? "guarded" : "free",
                              std::make_unique<SingleAsset>(symbol, rules, Joint(Book(50'000))));
    }
    Portfolio portfolio(Joint(Book(100'000)), std::move(children), {});
    LiveWallet account = market.open();
    account.begin_run({});
    const auto stops = [&] {
        return std::ranges::count_if(market.exchange.orders, [](const Exchange::Order& order) {
            return order.is_open && order.kind == OrderKind::stop;
        });
    };
    for (const auto& [faults, expected] : {std::pair(0, 0), {0, 1}, {1, 1}, {0, 0}}) {
        market.network.faults = faults;
        Walk bar(market, {100});
        drive(portfolio, bar, account);
        EXPECT_EQ(stops(), expected);
    }
    EXPECT_NEAR(account.position(symbol).units, 5, 0.1);
}

// The market was beyond them for a moment. The first must not leave once more, with what the second then buys.
TEST_P(Parity, OfStopsThatADeadProcessHasCarriedOut) {
    bool dies = false;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) {
        if (dies && exchange.positions.begin()->second < 1) throw Killed();
        return GetParam().server(exchange, request);
    };
    Marketplace market(venue);
    market.exchange.parts = 0;
    const Symbol symbol = market.symbol(0);
    const auto build = [&] {
        Children children;
        for (const bool is_first : {true, false}) {
            SingleAssetRules rules;
            rules.longs().enter = signal(is_first ? "0100" : "1010");
            rules.longs().stop = is_first ? source({95}) : source({50, 50, 95, 50});
            rules.sizing = source({is_first ? 0.01 : 0.02});
            children.emplace_back(is_first ? "first" : "second",
                                  std::make_unique<SingleAsset>(symbol, rules, Joint(Book(50'000))));
        }
        return Portfolio(Joint(Book(100'000)), std::move(children), {});
    };
    Json state, account_state;
    const auto go_on = [&](double close, double price) {
        Portfolio portfolio = build();
        LiveWallet account = market.open();
        if (!account_state.is_null()) {
            ASSERT_TRUE(portfolio.load_state(state));
            ASSERT_TRUE(account.restore_state(account_state));
        }
        account.begin_run(portfolio.owned_positions());
        market.exchange.prices[symbol] = price;
        market.exchange.trade_on();
        market.network.pass(60'000);
        const Snapshot bar = quotes({{symbol, {close, close, close, close, 1}}});
        run(portfolio, {&bar, 1}, account);
        state = portfolio.save_state();
        account_state = account.snapshot_state();
    };
    go_on(100, 100);
    go_on(100, 100);
    EXPECT_NEAR(market.exchange.positions[symbol], 15, 0.1);
    dies = true;
    EXPECT_THROW(go_on(96, 94), Killed);
    dies = false;
    EXPECT_NEAR(market.exchange.positions[symbol], 0, 0.1);
    go_on(96, 96);
    market.exchange.prices[symbol] = 94;
    market.exchange.trade_on();
    EXPECT_NEAR(market.exchange.positions[symbol], 10, 0.5);
}

// A rule that holds on one bar doesn't come again. So the account remembers who wants to be out, and forgets an entry that
// would have been left again. Who only takes bars in sends nothing.
TEST_P(Parity, OfBarsThatWereMissed) {
    const struct {
        const char *enters, *exits, *trades, *is_there;
        std::vector<double> positions;
    } cases[] = {
        {"10000", "00100", "11011", "11111", {5, 5, 5, 0, 0}},  // left on a bar that the job missed
        {"10000", "00000", "11111", "10011", {5, 5, 5, 5, 5}},
        {"01000", "00000", "11011", "10111", {0, 0, 0, 5, 5}},  // could not be sent at first
        {"01000", "00100", "11111", "10011", {0, 0, 0, 0, 0}},  // and would have been left by now
        {"01000", "00100", "11011", "10011", {0, 0, 0, 0, 0}},
        {"10000", "00100", "11111", "11011", {5, 5, 5, 0, 0}},
    };
    for (const auto& [enters, exits, trades, is_there, positions] : cases) {
        for (const bool are_children : {false, true}) {
            SCOPED_TRACE(fill("{} {} {} {} {}", enters, exits, trades, is_there, are_children));
            Marketplace market(GetParam());
            market.exchange.parts = 0;
            const Symbol symbol = market.symbol(0);
            SingleAssetRules rules;
            rules.longs().enter = signal(enters);
            rules.longs().exit = signal(exits);
            rules.sizing = source({are_children ? 0.01 : 0.005});
            std::unique_ptr<Strategy> strategy =
                std::make_unique<SingleAsset>(symbol, rules, Joint(Book(are_children ? 50'000 : 100'000)));
            if (are_children) {
                Children children{{PortfolioChild("trades", std::move(strategy))}};
                children.emplace_back(
                    "idle", std::make_unique<SingleAsset>(symbol, SingleAssetRules(), Joint(Book(50'000))));
                strategy =
                    std::make_unique<Portfolio>(Joint(Book(100'000)), std::move(children), Portfolio::Setup());
            }
            LiveWallet account = market.open();
            account.begin_run({});
            std::vector<double> held;
            for (std::size_t day = 0; day < positions.size(); ++day) {
                market.network.faults = is_there[day] == '0';
                Walk bar(market, {100});
                drive(*strategy, bar, account, {.trades = trades[day] == '1'});
                held.push_back(std::round(market.exchange.positions[symbol]));
                // The next call begins as a new process does.
                const Json state = *parse_json(account.snapshot_state().write());
                market.network.faults = 0;
                ASSERT_TRUE(account.restore_state(state));
                account.begin_run({});
            }
            EXPECT_EQ(held, positions);
        }
    }
}

SingleAsset that_leaves_on_the_second_bar(const Symbol& symbol) {
    SingleAssetRules rules;
    rules.longs().enter = signal("10");
    rules.longs().exit = signal("010");
    rules.sizing = source({0.005});
    return SingleAsset(symbol, rules, Joint(Book(100'000)));
}

// What the market had no more for is sold as soon as it has.
TEST_P(Parity, OfAnExitThatFillsInParts) {
    Marketplace market(GetParam());
    const Symbol symbol = market.symbol(0);
    SingleAsset strategy = that_leaves_on_the_second_bar(symbol);
    LiveWallet account = market.open();
    account.begin_run({});
    double told = 0;
    for (const double parts : {0, 1, 0}) {
        market.exchange.parts = parts;
        Walk bar(market, {100});
        for (const BarFill& fill : drive(strategy, bar, account).fills) told += fill.fill.signed_units();
        for (Exchange::Order& order : market.exchange.orders) order.is_open = false;
    }
    EXPECT_NEAR(market.exchange.positions[symbol], 0, 1e-9);
    EXPECT_NEAR(told, 0, 1e-9);
}

// At once, so that no order of it is left when the next bar comes.
TEST_P(Parity, OfAnExitThatIsCutOffAgainAndAgain) {
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) {
        const http::Response answer = GetParam().server(exchange, request);
        for (Exchange::Order& order : exchange.orders) order.is_open &= order.price > 0;
        return answer;
    };
    Marketplace market(venue);
    const Symbol symbol = market.symbol(0);
    SingleAsset strategy = that_leaves_on_the_second_bar(symbol);
    LiveWallet account = market.open();
    account.begin_run({});
    for (const double parts : {0, 1, 1, 0}) {
        market.exchange.parts = parts;
        Walk bar(market, {100});
        drive(strategy, bar, account);
    }
    EXPECT_NEAR(market.exchange.positions[symbol], 0, 0.02);  // of which the venue may trade no less
}

TEST_P(Parity, OfWhatWasNotTraded) {
    Marketplace market(GetParam());
    market.exchange.parts = 0;
    SingleAssetRules rules;
    rules.longs().enter = signal("110");
    rules.sizing = source({1e-9, 0.005});
    SingleAsset strategy(market.symbol(0), rules, Joint(Book(100'000)));
    LiveWallet account = market.open();
    account.begin_run({});
    const auto refused_on = [&](double faults, const Closeout& closeout) {
        market.network.faults = faults;
        Walk bar(market, {100});
        return drive(strategy, bar, account, {.closeout = closeout}).rejections.size();
    };
    EXPECT_EQ(refused_on(0, {}), 1) << "below the venue's least amount";
    EXPECT_EQ(refused_on(0, {}), 0);
    EXPECT_EQ(refused_on(1, {.flattens = true}), 1) << "which did not get through";
}

// Half a pair is a bet that nobody has asked for.
TEST_P(Parity, OfAPairThatLacksALeg) {
    const bool is_spot = GetParam().is_spot;  // where nothing is sold short
    struct Case {
        double price;                               // of the right leg
        const char* refused;                        // by the venue
        std::array<std::size_t, 2> sent, rejected;  // on each bar
    };
    const Case cases[] = {
        {100, "", {2, 0}, {0, 0}},
        {1e9, "", {0, 0}, {2, 0}},       // of which the venue trades no such small part
        {100, "gone", {0, 0}, {2, 0}},   // the instrument
        {100, "right", {1, 1}, {1, 0}},  // what has traded by then is left again
        {100, "left", {1, 1}, {1, 0}},
    };
    for (const auto& [price, refused, sent, rejected] : cases) {
        SCOPED_TRACE(fill("{} {}", price, refused));
        Marketplace market(GetParam());
        market.exchange.parts = 0;
        const Symbol left = market.symbol(0), right = market.symbol(1);
        market.exchange.prices[right] = price;
        Snapshot bar;
        for (const auto& [symbol, candle] : market.bars()) bar.push(symbol, {}, {candle, {}, {}});
        if (*refused == 'g') market.exchange.delist(right);
        if (*refused == 'l') market.exchange.refused = left;
        if (*refused == 'r') market.exchange.refused = right;
        TradeRules rules;
        rules.longs().enter = signal("10");
        rules.sizing = source({0.1});
        const Joint<Book> book(Book(100'000));
        Pairs strategy({left, book}, {right, book}, constant_source(0), rules);
        LiveWallet account = market.open();
        account.begin_run({});
        for (const std::size_t day : {0, 1}) {
            const std::size_t before = market.exchange.orders.size();
            const RunReport report = run(strategy, {&bar, 1}, account);
            EXPECT_EQ(market.exchange.orders.size() - before, is_spot ? 0 : sent[day]);
            EXPECT_EQ(report.rejections.size(), is_spot ? 2 - 2 * day : rejected[day]);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Venues, Parity, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
