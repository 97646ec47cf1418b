// Whoever wants to be out gets out, however often his venue lets him down. Each day is another process, which goes on from
// what the last one has saved.
#include "accounts.h"
#include "backtest/drive.h"
#include "portfolio/portfolio.h"
#include "strategies/rules.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

struct Trader {
    const char *enters, *exits;  // on which days
    double stop, units;
    const char *resizes = "00000", *turns = "00000";
};

// Traders of one coin, of which the user holds some as well. One of them trades alone, several are a portfolio.
class Days {
public:
    Days(const Venue& venue, std::vector<Trader> traders, const char* rebalances = "00000")
        : market_(venue), traders_(std::move(traders)), rebalances_(rebalances) {
        exchange.parts = exchange.fee_rate = 0;
        exchange.trade_as_user(coin, 1);
        market_.network.pass(60'000);
    }

    // Gives how many orders were refused. A process that dies at the end saves nothing.
    std::size_t live(const DriveOptions& options = {}, bool saves = true) {
        const bool goes_on = process_ && lives_on;
        if (!goes_on) process_.emplace(build(), market_.open());
        auto& [strategy, account] = *process_;
        if (!saved_.is_null() && !goes_on) {
            EXPECT_TRUE(strategy->load_state(saved_["strategy"]));
            EXPECT_TRUE(account.restore_state(saved_["account"]));
        }
        account.begin_run(strategy->owned_positions());
        market_.network.pass(86'400'000);
        const double price = exchange.prices[coin];
        const Snapshot bar = quotes({{coin, {price, price, price, price, 1}}});
        SnapshotSource bars({&bar, 1});
        const RunReport report = drive(*strategy, bars, account, options);
        const Json::Object now{{"strategy", strategy->save_state()}, {"account", account.snapshot_state()}};
        if (saves) saved_ = *parse_json(Json(now).write());
        return report.rejections.size();
    }

    double owned() {
        const double held = exchange.positions[coin], users = exchange.users[coin];
        if (users > 0) {
            EXPECT_GE(held, users - 1e-9);
        }
        return std::round(held - users);  // the venues trade in lots
    }
    std::size_t bought() const {
        return std::ranges::count(exchange.executions, Side::buy, &Exchange::Execution::side);
    }
    // "5 at 90", for those that rest.
    std::string stops() const {
        std::vector<std::string> stops;
        for (const Exchange::Order& order : exchange.orders) {
            if (!order.is_open) continue;
            const double left = order.units - order.traded.units;
            stops.push_back(fill("{} at {}", std::round(left), order.price));
        }
        std::ranges::sort(stops);
        return joined(stops, ", ");
    }

private:
    std::unique_ptr<Strategy> build() const {
        Children children;
        const double capital = 100'000 / static_cast<double>(traders_.size());
        for (const auto& [enters, exits, stop, units, resizes, turns] : traders_) {
            SingleAssetRules rules;
            rules.longs().enter = signal(enters);
            rules.longs().exit = signal(exits);
            rules.longs().stop = constant_source(stop);
            rules.sizing = constant_source(100 * units / capital);
            rules.rebalance = signal(resizes);
            rules.shorts().enter = signal(turns);
            children.emplace_back(fill("{}", children.size()),
                                  std::make_unique<SingleAsset>(coin, rules, Joint(Book(capital))));
        }
        if (children.size() == 1) return std::move(children.front().strategy);
        return std::make_unique<Portfolio>(Joint(Book(100'000)), std::move(children),
                                           Portfolio::Setup{.rebalance = signal(rebalances_)});
    }

    Marketplace market_;
    std::vector<Trader> traders_;
    const char* rebalances_;  // the capital
    std::optional<std::pair<std::unique_ptr<Strategy>, LiveWallet>> process_;
    Json saved_;

public:
    Exchange& exchange = market_.exchange;
    Network& network = market_.network;
    bool lives_on = false;  // whether one process takes all days
    const Symbol coin = market_.symbol(0);
};

class Exits : public testing::TestWithParam<Venue> {};

// At a spot venue the stops of those who stay hold the coins that are to be sold.
TEST_P(Exits, TakeTheCoinsThatTheStopsOfSiblingsHold) {
    const Symbol coin(GetParam().symbols[0]);
    const struct {
        const char* exits;  // of the first
        std::vector<DriveOptions> days;
        double left;
        const char* stops;
    } cases[] = {
        {"000", {{}, {}, {.closeout = {.flattens = true}}}, 0, ""},
        {"000", {{}, {}, {.closeout = {.targets = {{coin, 5}}}}}, 5, "1 at 80, 4 at 90"},
        {"010", {{}, {.trades = false}, {}}, 6, "6 at 80"},  // left on a bar that was missed
    };
    for (const auto& [exits, days, left, stops] : cases) {
        SCOPED_TRACE(fill("{} {}", exits, left));
        Days life(GetParam(), {{"100", exits, 90, 4}, {"100", "000", 80, 6}});
        for (const DriveOptions& day : days) EXPECT_EQ(life.live(day), 0);
        EXPECT_EQ(life.owned(), left);
        EXPECT_EQ(life.stops(), stops);
    }
}

// Whoever wanted out on the bar on which a run was told to hold on to all stays.
TEST_P(Exits, EndWhereTheRunIsToldToHold) {
    for (const bool has_sibling : {false, true}) {
        std::vector<Trader> traders{{"10000", "01000", 80, 4}};
        if (has_sibling) traders.push_back({"10000", "00000", 80, 6});
        const double all = has_sibling ? 10 : 4;
        Days life(GetParam(), traders);
        life.live();
        life.live({.closeout = {.targets = {{life.coin, all}}}});
        for (int day = 2; day < 5; ++day) {
            life.live();
            EXPECT_EQ(life.owned(), all) << day << has_sibling;
        }
    }
}

// The venue fills a part, and cancels the rest. What is sold of that later is nobody else's, and is not bought back.
TEST_P(Exits, GoOnUntilNothingIsLeft) {
    struct Case {
        std::vector<const char*> exits;
        bool dies;  // before the order was saved, and the next process only takes the bar in
        double left;
    };
    for (const auto& [exits, dies, left] : {Case{{"0100"}, false, 0},
                                            {{"0100", "0100"}, false, 0},
                                            {{"0100", "0100"}, true, 0},
                                            {{"0100", "0100", "0000"}, false, 5},
                                            {{"0100", "0100", "0000"}, true, 5}}) {
        for (const bool is_cut_off : {true, false}) {
            SCOPED_TRACE(fill("{} {} {}", exits.size(), dies, is_cut_off));
            std::vector<Trader> traders;
            for (const char* exit : exits) traders.push_back({"1000", exit, 90, 3.0 + traders.size()});
            Days life(GetParam(), traders);
            life.live();
            const std::size_t before = life.bought();
            life.exchange.parts = life.exchange.cut_offs = is_cut_off;
            life.live({}, !dies);
            life.exchange.parts = 0;
            if (dies) life.live({.trades = false});
            life.live();
            life.live();
            EXPECT_EQ(life.owned(), left);
            EXPECT_EQ(life.stops(), left > 0 ? "5 at 90" : "");
            EXPECT_EQ(life.bought(), before);
        }
    }
}

// The market is suspended, or the bar was missed. Whoever wants in again by then just stays.
TEST_P(Exits, StandUntilTheyAreCarriedOutOrTheRuleWantsInAgain) {
    const struct {
        const char *enters, *refused, *trades;
        std::vector<double> owned;
    } cases[] = {
        {"10000", "01110", "11111", {4, 4, 4, 4, 0}}, {"10010", "01100", "11111", {4, 4, 4, 4, 4}},
        {"10010", "00000", "10011", {4, 4, 4, 4, 4}}, {"10010", "00000", "10001", {4, 4, 4, 4, 4}},
        {"10000", "00000", "10011", {4, 4, 4, 0, 0}},
    };
    for (const auto& [enters, refused, trades, owned] : cases) {
        for (const bool has_sibling : {false, true}) {
            SCOPED_TRACE(fill("{} {} {} {}", enters, refused, trades, has_sibling));
            std::vector<Trader> traders{{enters, "01000", 90, 4}};
            if (has_sibling) traders.push_back({"10000", "00000", 80, 6});
            Days life(GetParam(), traders);
            std::vector<double> held;
            for (std::size_t day = 0; day < owned.size(); ++day) {
                const bool is_refused = refused[day] == '1';
                life.exchange.refused = is_refused ? std::optional(life.coin) : std::nullopt;
                EXPECT_EQ(life.live({.trades = trades[day] == '1'}) > 0, is_refused) << day;
                held.push_back(life.owned() - 6 * has_sibling);
            }
            EXPECT_EQ(held, owned);
        }
    }
}

// It was placed by a process that has died, and has traded in part before a bar that is missed.
TEST_P(Exits, BuyBackNothingOfAStopThatNobodyKnew) {
    Days life(GetParam(), {{"10000", "00000", 95, 8}});
    life.live();
    life.live({}, false);
    const std::size_t before = life.bought();
    life.exchange.parts = life.exchange.cut_offs = 1;
    life.exchange.prices[life.coin] = 94;
    life.exchange.trade_on();
    life.exchange.parts = 0;
    life.live({.trades = false});
    for (int day = 0; day < 3; ++day) life.live();
    EXPECT_EQ(life.bought(), before);
    EXPECT_EQ(life.owned(), 0);
}

// A process has made a position a little smaller, and died before that was saved. Then the stop trades.
TEST_P(Exits, LeaveNoCrumbThatKeepsTheNextEntryOut) {
    for (const bool has_sibling : {false, true}) {
        SCOPED_TRACE(has_sibling);
        std::vector<Trader> traders{{"10010", "00000", 95, 4, "00100"}};
        if (has_sibling) traders.push_back({"10000", "00000", 80, 6});
        Days life(GetParam(), traders);
        for (int day = 0; day < 2; ++day) life.live();
        life.exchange.prices[life.coin] = 104;
        life.live({}, false);
        life.exchange.prices[life.coin] = 94;
        life.exchange.trade_on();
        life.live();
        life.exchange.prices[life.coin] = 100;
        life.live();
        EXPECT_EQ(life.owned(), 4 + 6 * has_sibling);
    }
}

// The market had too little for a stop, and the rule wants in again.
TEST_P(Exits, AreNoEntryWhereSomethingIsLeft) {
    for (const bool has_sibling : {false, true}) {
        SCOPED_TRACE(has_sibling);
        std::vector<Trader> traders{{"1010", "0000", 95, 4}};
        if (has_sibling) traders.push_back({"1000", "0000", 80, 6});
        Days life(GetParam(), traders);
        for (int day = 0; day < 2; ++day) life.live();
        life.exchange.random.seed(2);  // sells 3 of 4
        life.exchange.parts = 1;
        life.exchange.prices[life.coin] = 94;
        life.exchange.trade_on();
        EXPECT_EQ(life.owned(), 1 + 6 * has_sibling);
        life.exchange.parts = 0;
        for (Exchange::Order& order : life.exchange.orders) order.is_open &= order.price != 95;
        life.exchange.prices[life.coin] = 100;
        life.live();
        EXPECT_EQ(life.owned(), 4 + 6 * has_sibling);
    }
}

// One leaves on a bar that was missed, and his stop trades before the next.
TEST_P(Exits, TakeNoSiblingAlong) {
    Days life(GetParam(), {{"10000", "00100", 95, 5}, {"10000", "00000", 80, 5}});
    for (const bool trades : {true, true, false}) life.live({.trades = trades});
    life.exchange.prices[life.coin] = 94;
    life.exchange.trade_on();
    life.live();
    life.live();
    EXPECT_EQ(life.owned(), 5);
    EXPECT_EQ(life.stops(), "5 at 80");
}

// A stop has sold, its process has died, and the next one can't read the account.
TEST_P(Exits, SellNothingThatCouldNotBeRead) {
    Days life(GetParam(), {{"10000", "00000", 95, 5}, {"10000", "00000", 80, 5}});
    life.live();
    life.exchange.prices[life.coin] = 94;
    life.live({}, false);
    life.network.is_unanswered = [](const http::Request& request) {
        return std::ranges::any_of(std::array{"account/positions", "BalanceEx", "brokerage/accounts"},
                                   [&](const char* path) { return request.address.contains(path); });
    };
    life.live();
    life.network.is_unanswered = nullptr;
    life.live();
    EXPECT_EQ(life.owned(), 5);
    EXPECT_EQ(life.stops(), "5 at 80");
}

// Whatever siblings do in the meantime, and whether or not the order has arrived.
TEST_P(Exits, StandLikeAllOrdersWhileTheVenueCannotBeReached) {
    const struct {
        Trader trader, sibling;
        const char* rebalances;
        double price, left;  // once the venue is there again
    } cases[] = {
        {{"10000", "01000", 80, 4}, {"10000", "00000", 95, 6}, "00000", 94, 0},
        {{"01000", "00000", 80, 4}, {"10000", "00000", 95, 6}, "00000", 94, 4},
        {{"10000", "00000", 80, 4, "01000"}, {"10000", "00000", 80, 6}, "00000", 79, 0},
        {{"10110", "01000", 80, 4}, {"01000", "00000", 80, 6}, "00000", 100, 10},
        {{"10000", "00000", 80, 4, "00100", "01000"}, {"10000", "00000", 95, 6}, "00000", 94, -4},
        {{"10000", "01000", 80, 490}, {"10000", "00000", 80, 10}, "00110", 130, 10},
        {{"10000", "00000", 80, 490, "00000", "01000"}, {"10000", "00000", 80, 10}, "00110", 130, -420},
    };
    for (const auto& [trader, sibling, rebalances, price, left] : cases) {
        if (left < 0 && GetParam().is_spot) continue;
        for (const unsigned way : {0, 1, 2, 3, 4, 5, 6, 7}) {
            const bool arrives = way & 1, lives_on = way & 2, is_long = way & 4;
            SCOPED_TRACE(fill("{} at {}: {} {} {}", left, price, arrives, lives_on, is_long));
            Days life(GetParam(), {trader, sibling}, rebalances);
            life.lives_on = lives_on;
            if (left < 0) life.exchange.trade_as_user(life.coin, -1);  // whose venue nets all
            life.live();
            life.network.is_unanswered = [is_down = !arrives](const http::Request& request) mutable {
                return is_down |= request.is_sent_once;
            };
            for (int day = 0; day < 1 + is_long; ++day) life.live();
            life.network.is_unanswered = nullptr;
            life.exchange.prices[life.coin] = price;
            life.exchange.trade_on();
            life.live();
            EXPECT_NEAR(life.owned(), left, 0.2 * std::fabs(left));  // by what the children have by then
        }
    }
}

// A new size is no wish to stay.
TEST_P(Exits, OutliveAVenueThatCannotBeReachedForDays) {
    for (const bool has_sibling : {false, true}) {
        SCOPED_TRACE(has_sibling);
        std::vector<Trader> traders{{"10000", "01000", 90, 4, "00110"}};
        if (has_sibling) traders.push_back({"10000", "00000", 80, 6});
        Days life(GetParam(), traders);
        for (const bool is_reached : {true, false, false, false, true}) {
            life.network.is_unanswered = [=](const http::Request&) { return !is_reached; };
            life.live();
        }
        EXPECT_EQ(life.owned(), 6 * has_sibling);
        EXPECT_EQ(life.stops(), has_sibling ? "6 at 80" : "");
    }
}

// It waits for the venue, and by then the rule wants in again where he is.
TEST_P(Exits, TurnNobodyRoundWhoIsToStay) {
    Days life(GetParam(), {{"10010", "00000", 90, 4, "00000", "01000"}});
    for (const bool is_reached : {true, false, false, true}) {
        life.network.is_unanswered = [=](const http::Request&) { return !is_reached; };
        life.live();
    }
    EXPECT_EQ(life.owned(), 4);
    EXPECT_EQ(life.stops(), "4 at 90");
}

// What the venue has no market for is no position that anybody wants.
TEST_P(Exits, EndWhatIsLeftOfAPositionThatIsTurnedRound) {
    if (GetParam().is_spot) return;
    for (const std::uint64_t seed : {1, 2, 3, 4, 5, 6}) {
        SCOPED_TRACE(seed);
        Days life(GetParam(), {{"10000", "00000", 90, 4, "00000", "01000"}, {"10000", "00000", 80, 6}});
        life.live();
        life.exchange.random.seed(seed);
        life.exchange.parts = life.exchange.cut_offs = 1;
        life.live();
        life.exchange.parts = 0;
        for (int day = 0; day < 2; ++day) life.live();
        EXPECT_LE(life.owned(), 6);
    }
}

// One leaves, another enters, and takes that back on a bar that is missed.
TEST_P(Exits, EndAnEntryThatCouldNotBeSent) {
    Days life(GetParam(), {{"10000", "01000", 80, 4}, {"01000", "00100", 80, 6}});
    life.live();
    life.network.is_unanswered = [](const http::Request&) { return true; };
    life.live();
    life.network.is_unanswered = nullptr;
    const std::size_t before = life.bought();
    for (const bool trades : {false, true, true}) life.live({.trades = trades});
    EXPECT_EQ(life.owned(), 0);
    EXPECT_EQ(life.bought(), before);
}

// He is short, and so the account would have more of that.
TEST_P(Exits, CoverNothingOfASibling) {
    if (GetParam().is_spot) return;
    Days life(GetParam(), {{"10000", "01000", 80, 4}, {"00000", "00000", 80, 6, "00000", "10000"}});
    life.exchange.trade_as_user(life.coin, -1);
    life.live();
    life.exchange.parts = life.exchange.cut_offs = 1;
    life.live();
    life.exchange.parts = 0;
    for (int day = 0; day < 2; ++day) life.live();
    EXPECT_EQ(life.owned(), -6);
}

// It would sell what a sibling buys on the same bar.
TEST_P(Exits, LeaveNoStopBehind) {
    Days life(GetParam(), {{"10000", "00100", 90, 4}, {"00010", "00000", 80, 6}});
    for (const bool trades : {true, true, false, true}) life.live({.trades = trades});
    EXPECT_EQ(life.owned(), 6);
    EXPECT_EQ(life.stops(), "");
    life.live();
    EXPECT_EQ(life.stops(), "6 at 80");
}

// One leaves, and the other makes his position smaller, for which the venue wants two stops. Before they are made to fit, the
// price falls below them.
TEST_P(Exits, SellNothingByTwoOrdersAtOnce) {
    Days life(GetParam(), {{"1000", "0010", 90, 4}, {"1000", "0000", 80, 6, "0010"}});
    life.exchange.largest = 5;
    life.live();
    life.live();
    life.exchange.prices[life.coin] = 110;
    life.network.is_unanswered = [&](const http::Request&) {
        if (life.exchange.prices[life.coin] == 110 && life.owned() < 6) {
            life.exchange.prices[life.coin] = 70;
            life.exchange.trade_on();
        }
        return false;
    };
    life.live();
    life.live();
    EXPECT_EQ(life.owned(), 0);
}

// One leaves or makes his position smaller, and a sibling enters with more than that. Once the order for the
// difference has traded, the price falls below the stop of the first.
TEST_P(Exits, SellNothingThatASiblingHasTakenOver) {
    for (const Trader& first : {Trader{"1000", "0010", 90, 4}, Trader{"1000", "0000", 90, 4, "0010"}}) {
        SCOPED_TRACE(first.resizes);
        Days life(GetParam(), {first, {"0010", "0000", 80, 6}});
        life.live();
        life.live();
        life.exchange.prices[life.coin] = 140;
        life.network.is_unanswered = [&](const http::Request&) {
            if (life.exchange.prices[life.coin] == 140 && life.bought() == 3) {  // the user has bought, too
                life.exchange.prices[life.coin] = 89.95;
                life.exchange.trade_on();
            }
            return false;
        };
        life.live();
        life.live();
        EXPECT_EQ(life.owned(), 4);
        EXPECT_EQ(life.stops(), "4 at 80");
    }
}

TEST_P(Exits, SellWhatSeveralStopsHaveLeft) {
    for (const bool is_portfolio : {false, true}) {
        std::vector<Trader> traders{{"1000", "0000", 90, 4}};
        if (is_portfolio) traders.push_back({"1000", "0000", 89.95, 6});
        Days life(GetParam(), traders);
        life.live();
        life.live();
        life.exchange.parts = 1;
        life.exchange.prices[life.coin] = 89.95;
        life.exchange.trade_on();
        for (Exchange::Order& order : life.exchange.orders) order.is_open = false;
        life.exchange.parts = 0;
        life.exchange.prices[life.coin] = 100;
        EXPECT_GT(life.owned(), 0);
        life.live();
        EXPECT_EQ(life.owned(), 0);
        life.live();
        EXPECT_EQ(life.owned(), 0);
        EXPECT_EQ(life.stops(), "");
    }
}

// No venue trades as little as is between them.
TEST_P(Exits, AreNotHeldUpByASiblingThatEntersWithNearlyAsMuch) {
    for (const double enters : {3.996, 4.004}) {
        SCOPED_TRACE(enters);
        Days life(GetParam(), {{"1000", "0100", 90, 4}, {"0100", "0001", 80, enters}});
        life.live();
        for (int day = 0; day < 2; ++day) EXPECT_EQ(life.live(), 0);
        EXPECT_EQ(life.stops(), "4 at 80");
        life.live();
        EXPECT_EQ(life.owned(), 0);
    }
}

INSTANTIATE_TEST_SUITE_P(Venues, Exits, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
