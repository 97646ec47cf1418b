#include "accounts.h"
#include "wallet/paper.h"

namespace torvex {
namespace {

class LiveWallets : public testing::TestWithParam<Venue> {
protected:
    Marketplace market{GetParam()};
    Exchange& exchange = market.exchange;
    LiveWallet wallet = market.open();
    const Symbol coin = market.symbol(0);

    void SetUp() override { exchange.parts = 0; }

    void feed(double price) {
        exchange.prices[coin] = price;
        exchange.trade_on();
        market.network.pass(60'000);
        fills = told(wallet.advance(market.bars()));
    }
    // "sell 2 stop at 90", for what rests at the venue.
    std::string resting() const {
        std::vector<std::string> lines;
        for (const Exchange::Order& order : exchange.orders) {
            if (!order.is_open) continue;
            lines.push_back(fill("{} {} {} at {}", order.side == Side::buy ? "buy" : "sell",
                                 std::round(order.units * 1e6) / 1e6, text(order.kind), order.price));
        }
        return joined(lines, "; ");
    }
    // The orders that have gone out.
    std::size_t sent() const {
        return std::ranges::count_if(exchange.orders,
                                     [](const auto& order) { return !order.client_id.empty(); });
    }

    std::string fills;
};

TEST_P(LiveWallets, BuyOnceHoweverOftenATargetIsSet) {
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_position({coin, 2});
    EXPECT_EQ(sent(), 1);
    EXPECT_NEAR(wallet.position(coin).units, 2, 1e-9);
    feed(110);
    EXPECT_EQ(fills, fill("buy 2 {} at 100, market 0", coin.str()));
    feed(120);
    EXPECT_EQ(fills, "");
    EXPECT_NEAR(wallet.equity(), 100'000 + 2 * 20 - 0.2, 1e-6);
}

TEST_P(LiveWallets, KeepAStopInStepWithThePosition) {
    feed(100);
    wallet.set_position({coin, 2});
    ASSERT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    feed(101);
    EXPECT_EQ(sent(), 2) << "a stop that fits is left alone";
    wallet.set_position({coin, 3});
    EXPECT_EQ(resting(), "sell 3 stop at 90");
    wallet.set_position({coin, 1});  // on spot the stop holds the coins
    EXPECT_EQ(resting(), "sell 1 stop at 90");
    EXPECT_NEAR(wallet.position(coin).units, 1, 1e-9);
    wallet.close(coin);
    EXPECT_EQ(resting(), "");
    EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
}

TEST_P(LiveWallets, TakeTheProfitOnceEvenBesideAStop) {
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    wallet.set_take_profit(coin, 110, Size::position_fraction(1.0));
    feed(100);
    EXPECT_EQ(resting(), "sell 2 stop at 90")
        << "one order holds both, or the profit is taken when it is there";
    feed(111);
    EXPECT_EQ(fills, fill("sell 2 {} at 111, take_profit 2", coin.str()));
    feed(80);
    EXPECT_EQ(fills, "");
    EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
}

// Otherwise the strategy would sell once more, and be short where the venue lets it.
TEST_P(LiveWallets, TellTheNextProcessWhatHappenedMeanwhile) {
    wallet.refresh_account();
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    wallet.poll_fills();
    const Json state = *parse_json(wallet.snapshot_state().write());
    EXPECT_FALSE(state.write().contains("secret"));

    exchange.prices[coin] = 86;
    exchange.trade_on();
    market.network.pass(24 * 3'600'000);
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(state));
    const Units owned[] = {{coin, 2}};
    wallet.begin_run(owned);
    EXPECT_EQ(told(wallet.advance(market.bars())), fill("sell 2 {} at 86, stop 1", coin.str()));
    EXPECT_EQ(wallet.position(coin).units, 0);
    wallet.close(coin);
    EXPECT_EQ(sent(), 2);
}

TEST_P(LiveWallets, RefuseTheStateOfAnotherAccount) {
    feed(100);
    Json::Object state = *wallet.snapshot_state().object();
    state["owner"] = "somebody else";
    EXPECT_FALSE(wallet.restore_state(state));
    wallet = market.open();
    EXPECT_TRUE(wallet.restore_state(state)) << "nobody has looked yet whose this one is";
    EXPECT_FALSE(wallet.refresh_account());
    state.erase("owner");
    state["is_demo"] = true;
    EXPECT_FALSE(wallet.restore_state(state));
    state.erase("is_demo");  // as older ones
    EXPECT_TRUE(wallet.restore_state(state));
    EXPECT_TRUE(wallet.refresh_account());
}

// They list the guards of whoever traded, and those of a run's user apart.
TEST_P(LiveWallets, GoOnFromOlderStates) {
    feed(100);
    for (const std::size_t of : {1, 0}) {  // the user's first
        wallet.set_position({market.symbol(of), 2});
        wallet.set_stop(market.symbol(of), 90 - 10.0 * of, Size::position_fraction(1.0));
        if (of == 1) wallet.begin_run({});
    }
    feed(100);
    const std::string rest = resting();
    const Json state = wallet.snapshot_state();
    Json::Object older = *state.object(), run = *older["run"].object(), user = *older["user"].object();
    older["guards"] = run["guards"];
    older["users_guards"] = user["guards"];
    run.erase("guards");
    older.erase("user");
    older["run"] = run;
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(older));
    feed(100);
    EXPECT_EQ(resting(), rest);
    wallet.end_run();
    feed(100);
    EXPECT_EQ(resting(), rest);
    EXPECT_EQ(sent(), 4);
}

// Else a run would sell what is the user's.
TEST_P(LiveWallets, GoOnWithWhatIsThereAlone) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    feed(100);
    const Json state = wallet.snapshot_state();
    exchange.positions[coin] = 0.5;
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(state));
    wallet.begin_run({});
    feed(100);
    EXPECT_TRUE(fills.starts_with("sell 1.5 ") && fills.contains("liquidation")) << fills;
    EXPECT_NEAR(wallet.position(coin).units, 0.5, 1e-9);
    EXPECT_NEAR(wallet.equity(), exchange.cash + 50, 1e-6);
    EXPECT_TRUE(wallet.errors().back().contains("lacks 1.5"));

    wallet = market.open();
    exchange.trade_as_user(coin, 5);
    wallet.refresh_account();
    wallet.begin_run(std::vector<Units>{{coin, 3}});  // that were bought on paper
    fills = told(wallet.advance(market.bars()));
    EXPECT_TRUE(fills.starts_with("sell 3 ")) << fills;
    wallet.close(coin);
    EXPECT_NEAR(exchange.positions[coin], 5.5, 1e-9);
}

// And buys it all once more, while the old position has no stop.
TEST_P(LiveWallets, ForgetNoPositionForOneWrongAnswer) {
    for (const bool is_run : {true, false}) {
        if (is_run) wallet.begin_run({});
        feed(100);
        wallet.set_position({coin, 2});
        wallet.set_stop(coin, 90, Size::position_fraction(1.0));
        feed(100);
        const double equity = wallet.equity();
        const Json state = wallet.snapshot_state();
        Json::Object older = *state.object();
        older.erase("held");  // which a run of an older version has not saved
        for (const Json& restored : {Json(), state, is_run ? Json(older) : state}) {
            const std::size_t before = sent();
            if (restored.object()) {
                wallet = market.open();
                ASSERT_TRUE(wallet.restore_state(restored));
            }
            market.network.blind_until = exchange.now + 70'000;
            feed(100);
            EXPECT_EQ(fills, "");
            EXPECT_EQ(wallet.position(coin).units, 2);
            EXPECT_NEAR(wallet.equity(), equity, 1e-6);
            EXPECT_EQ(resting(), "sell 2 stop at 90");
            wallet.set_position({coin, 3});
            EXPECT_EQ(sent(), before);
            market.network.blind_until = 0;
            wallet.set_position({coin, 2});
            feed(100);
            EXPECT_EQ(sent(), before);
        }
        market.network.blind_until = exchange.now + 70'000;
        feed(100);
        wallet.close(coin);
        feed(100);
        EXPECT_NEAR(exchange.positions[coin], 0, 1e-9) << "who wants to be out can try";
        EXPECT_EQ(resting(), "");
        wallet.end_run();
    }
}

// Both begin their client ids with the same mark.
TEST_P(LiveWallets, OrderApartWhereTwoProcessesGoOnFromOneState) {
    feed(100);
    const Json state = wallet.snapshot_state();
    LiveWallet first = market.open(), second = market.open();
    for (LiveWallet* process : {&first, &second}) {
        ASSERT_TRUE(process->restore_state(state));
        ASSERT_TRUE(process->refresh_account());
    }
    market.network.pass(500);
    const std::int64_t moment = exchange.now;
    EXPECT_TRUE(first.set_position({coin, 1}));
    exchange.now = moment;
    exchange.last_nonce = 0;  // each has an API key of its own
    EXPECT_TRUE(second.set_position({market.symbol(1), 2}));
    EXPECT_NEAR(exchange.positions[coin], 1, 1e-9);
    EXPECT_NEAR(exchange.positions[market.symbol(1)], 2, 1e-9);
    EXPECT_NEAR(second.position(market.symbol(1)).units, 2, 1e-9);
}

// As where a job is started twice. Whatever the other has bought is the run's, and too much of what it wants is sold.
TEST_P(LiveWallets, FindWhatASecondProcessHasOrderedBesideThem) {
    wallet.begin_run({});
    feed(100);
    const Json state = wallet.snapshot_state();
    std::vector<LiveWallet> both{market.open(), market.open()};
    const auto for_both = [&](auto what) { std::ranges::for_each(both, what); };
    for_both([&](LiveWallet& each) {
        ASSERT_TRUE(each.restore_state(state));
        each.begin_run({});
        each.advance(market.bars());
    });
    for_both([&](LiveWallet& each) { EXPECT_TRUE(each.set_position({coin, 2})); });
    EXPECT_NEAR(exchange.owned_by_clients(coin), 4, 1e-9);
    for_both([&](LiveWallet& each) { each.poll_fills(); });
    LiveWallet next = market.open();
    ASSERT_TRUE(next.restore_state(both[1].snapshot_state()));
    next.begin_run({});
    next.advance(market.bars());
    for (LiveWallet* each : {&both[0], &both[1], &next}) {
        each->advance(market.bars());
        EXPECT_NEAR(each->position(coin).units, 2, 1e-9);
        EXPECT_NEAR(each->equity(), 100'000 - 0.6, 0.01);
    }
}

// A busy venue can take an order, and not find it for a while. Where the answer is lost as well, nothing but its fills tells
// that it was taken.
TEST_P(LiveWallets, BuyOnceWhereAnOrderCannotBeFoundYet) {
    Venue slow = GetParam();
    std::int64_t found_from = 0;
    slow.server = [&](Exchange& exchange, const http::Request& request) {
        const std::string& address = request.address;
        const bool is_look_up = address.ends_with("/QueryOrders") ||
                                (address.ends_with("/trade/order") && request.body.empty()) ||
                                (address.contains("/historical/") && !address.ends_with("s/historical/batch") &&
                                 !address.ends_with("/fills"));
        if (!is_look_up || exchange.now >= found_from) return GetParam().server(exchange, request);
        return http::Response{.status = slow.name == std::string("coinbase") ? 404 : 200,
                              .body = R"({"code": "51603", "data": [], "error": ["EOrder:Unknown order"]})"};
    };
    for (const bool is_lost : {false, true}) {
        Marketplace market(slow);
        market.exchange.parts = 0;
        LiveWallet wallet = market.open();
        wallet.begin_run({});
        wallet.advance(market.bars());
        found_from = market.exchange.now + 60'000;
        bool is_next = is_lost;
        market.network.is_unanswered = [&](const http::Request& request) {
            const bool places = request.address.ends_with("/AddOrder") || request.address.ends_with("orders") ||
                                (request.address.ends_with("/trade/order") && !request.body.empty());
            return places && std::exchange(is_next, false);
        };
        EXPECT_TRUE(wallet.set_position({coin, 2}));
        wallet.poll_fills();
        EXPECT_NEAR(market.exchange.positions[coin], 2, 1e-9);
        market.network.pass(86'400'000);
        wallet.advance(market.bars());
        EXPECT_NEAR(wallet.position(coin).units, 2, 1e-9);
        EXPECT_NEAR(market.exchange.positions[coin], 2, 1e-9);
    }
}

// It is set while the venue looks for a stop whose answer was lost, and can't find it yet.
TEST_P(LiveWallets, PlaceAStopOnceThoughTheClockJumps) {
    enum { healthy, losing, looking } state = healthy;
    std::int64_t* clock_error = nullptr;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) -> http::Response {
        const auto is_for = [&](const char* path) { return request.address.ends_with(path); };
        const bool places = is_for("/AddOrder") || is_for("/orders") || is_for("/order-algo");
        const bool is_last_look = is_for("/ClosedOrders") || is_for("/orders") || is_for("/order-algo");
        if (state == losing && places) {
            state = looking;
            GetParam().server(exchange, request);
            return {.status = 502, .body = "bad gateway"};
        }
        if (state != looking) return GetParam().server(exchange, request);
        if (is_last_look) {
            state = healthy;
            *clock_error = 3'600'000;
        }
        return {.status = is_for("/orders") ? 502 : 200,
                .body = R"({"code": "51603", "data": [], "error": [], "result": {"open": {}, "closed": {}}})"};
    };
    Marketplace market(venue);
    clock_error = &market.network.clock_error;
    market.exchange.parts = 0;
    LiveWallet wallet = market.open();
    wallet.advance(market.bars());
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    state = losing;
    EXPECT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
    EXPECT_EQ(state, healthy);
    EXPECT_EQ(std::ranges::count(market.exchange.orders, OrderKind::stop, &Exchange::Order::kind), 1);
}

// It is listed among the open orders first, and then among the others.
TEST_P(LiveWallets, FindAnOrderOnceThatTradesWhileItIsLookedFor) {
    bool is_next = false;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) {
        const http::Response answer = GetParam().server(exchange, request);
        if (is_next && answer.body.contains(exchange.orders.back().client_id)) {
            exchange.prices[coin] = 80;
            exchange.trade_on();
        }
        return answer;
    };
    Marketplace market(venue);
    market.exchange.parts = 0;
    LiveWallet killed = market.open();
    killed.begin_run({});
    killed.advance(market.bars());
    const Json state = killed.snapshot_state();
    killed.set_position({coin, 2});
    killed.set_stop(coin, 90, Size::position_fraction(1.0));
    market.network.pass(60'000);

    is_next = true;
    LiveWallet next = market.open();
    ASSERT_TRUE(next.restore_state(state));
    next.begin_run({});
    EXPECT_EQ(told(next.advance(market.bars())),
              fill("buy 2 {} at 100, market 0; sell 2 {} at 80, stop 1", coin.str(), coin.str()));
    market.network.pass(60'000);
    EXPECT_EQ(told(next.advance(market.bars())), "");
    EXPECT_EQ(next.position(coin).units, 0);
}

// The second process gets to read the fills, and nothing after them.
TEST_P(LiveWallets, BuyNothingTwiceAfterAReadingThatBrokeOff) {
    bool breaks_off = false, is_down = false;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) {
        if (is_down) return http::Response{.status = 502};
        is_down =
            breaks_off && (request.address.contains("/fills") || request.address.contains("TradesHistory"));
        return GetParam().server(exchange, request);
    };
    Marketplace market(venue);
    market.exchange.parts = 0;
    LiveWallet first = market.open();
    first.begin_run({});
    first.advance(market.bars());
    first.set_position({coin, 2});
    market.network.pass(60'000);
    first.advance(market.bars());
    Json state = first.snapshot_state();
    for (const bool is_second : {true, false}) {
        market.network.pass(86'400'000);
        market.exchange.trade_as_user(coin, 1);
        breaks_off = is_second, is_down = false;
        LiveWallet next = market.open();
        ASSERT_TRUE(next.restore_state(state));
        next.begin_run({});
        EXPECT_EQ(told(next.advance(market.bars())), "");
        EXPECT_EQ(is_down, is_second);
        EXPECT_NEAR(next.position(coin).units, 2, 1e-9);
        state = next.snapshot_state();
    }
}

// Venues answer a limited number of requests, and some accounts have traded for years.
TEST_P(LiveWallets, AskForNoOldOrdersWhenAnotherProcessGoesOn) {
    for (int trade = 0; trade < 3'000; ++trade) exchange.trade_as_user(coin, trade % 2 ? -1 : 1);
    market.network.pass(86'400'000);
    feed(100);
    feed(100);
    LiveWallet next = market.open();
    ASSERT_TRUE(next.restore_state(wallet.snapshot_state()));
    const std::size_t requests = market.network.requests;
    ASSERT_TRUE(next.refresh_account());
    EXPECT_LT(market.network.requests - requests, 15);
}

// Its orders are still found, and still asked for where the state has them, though the venue may have forgotten them.
TEST_P(LiveWallets, TradeOnWhereAnInstrumentIsGone) {
    const Symbol gone = market.symbol(1);
    feed(100);
    for (const bool is_known : {true, false}) {
        wallet.begin_run({});
        feed(100);
        Json state = wallet.snapshot_state();
        wallet.set_position({gone, 1});
        wallet.set_stop(gone, 90, Size::position_fraction(1.0));
        wallet.set_position({coin, 2});
        if (is_known) state = wallet.snapshot_state();
        const double price = exchange.prices[gone];
        exchange.delist(gone);
        for (Exchange::Order& order : exchange.orders) {
            if (is_known && order.symbol == gone) order.id = order.client_id = "forgotten";
        }
        market.network.pass(24 * 3'600'000);
        wallet = market.open();
        ASSERT_TRUE(wallet.restore_state(state));
        wallet.begin_run({});
        feed(100);
        EXPECT_TRUE(fills.contains(fill("buy 2 {} at 100", coin.str()))) << fills;
        EXPECT_FALSE(wallet.set_position({gone, 2}));
        EXPECT_TRUE(wallet.errors().back().ends_with(" for " + gone.str())) << wallet.errors().back();
        EXPECT_TRUE(wallet.set_position({coin, 3}));
        EXPECT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
        EXPECT_EQ(resting(), "sell 3 stop at 90");
        wallet.flatten();
        wallet.end_run();
        exchange.prices[gone] = price;
        exchange.positions[gone] = 0;
    }
}

// By hand nobody goes on with the run, but its orders are still there.
TEST_P(LiveWallets, FindTheOrdersOfARunThatNobodyGoesOnWith) {
    wallet.refresh_account();
    wallet.begin_run({});
    feed(100);
    const Json before = wallet.snapshot_state();
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(before));
    wallet.end_run();
    feed(100);
    EXPECT_TRUE(fills.starts_with("buy 2 ")) << fills;
    EXPECT_TRUE(wallet.cancel_protective(coin));
    EXPECT_EQ(resting(), "");
}

TEST_P(LiveWallets, LeaveToTheUserWhatIsHis) {
    exchange.trade_as_user(coin, 3);
    feed(100);
    EXPECT_NEAR(wallet.position(coin).units, 3, 1e-9);
    wallet.begin_run({});
    EXPECT_EQ(wallet.position(coin).units, 0);
    const double equity = wallet.equity();
    EXPECT_NEAR(equity, GetParam().is_spot ? exchange.cash : exchange.cash + 300, 1e-6);

    wallet.set_position({coin, 1});
    exchange.trade_as_user(market.symbol(1), 5);
    feed(100);
    EXPECT_EQ(fills, fill("buy 1 {} at 100, market 0", coin.str()));
    EXPECT_NEAR(wallet.equity(), equity - 0.1, 1e-6);
    feed(200);
    EXPECT_NEAR(wallet.equity(), equity - 0.1 + 100, 1e-6);
    wallet.flatten();
    EXPECT_NEAR(exchange.positions[coin], 3, 1e-9);

    // Who closes the run's position as well has to be believed.
    wallet.set_position({coin, 1});
    feed(200);
    exchange.trade_as_user(coin, -4);
    feed(200);
    EXPECT_TRUE(fills.starts_with("sell 1 ")) << fills;
    EXPECT_EQ(wallet.position(coin).units, 0);
}

// He sells coins of his own and draws the money, or brings some and buys coins.
TEST_P(LiveWallets, LeaveToTheUserTheMoneyThatHeMoves) {
    if (!GetParam().is_spot) return;  // a swap's gains are no different from money that was brought
    exchange.fee_rate = 0;
    exchange.trade_as_user(coin, 600);
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 100});
    feed(100);
    const double equity = wallet.equity();
    for (const double moved : {-60'000., 50'000., -20'000.}) {
        if (moved < 0) exchange.trade_as_user(coin, moved / 100);
        exchange.cash += moved;
        if (moved > 0) exchange.trade_as_user(coin, moved / 100);
        const Json state = wallet.snapshot_state();
        wallet = market.open();
        ASSERT_TRUE(wallet.restore_state(state));
        wallet.begin_run({});
        feed(100);
        EXPECT_EQ(fills, "");
        EXPECT_NEAR(wallet.equity(), equity, 1e-6);
        EXPECT_NEAR(wallet.position(coin).units, 100, 1e-9);
    }
    // What he takes of the run's is gone, until he brings it back.
    const double before = wallet.equity();
    for (const double moved : {-5'000., 5'000.}) {
        exchange.cash += moved;
        feed(100);
        EXPECT_NEAR(wallet.equity(), moved < 0 ? before - 5'000 : before, 1e-6);
    }
}

// The beginning of what is told on the next bar: "buy 2".
std::string told_after_a_minute(Marketplace& market, LiveWallet& wallet) {
    market.network.pass(60'000);
    return told(wallet.advance(market.bars())).substr(0, 5);
}

// A strategy says only once that it wants to be in or out. By hand, whoever has ordered is told, and decides himself.
TEST_P(LiveWallets, OrderAnewForARunWhatNeverArrived) {
    for (const int status : {502, 429}) {
        bool are_orders_lost = false;
        Venue venue = GetParam();
        venue.server = [&](Exchange& exchange, const http::Request& request) -> http::Response {
            const bool is_order = request.body.contains("torvex") && !request.address.ends_with("Orders");
            if (are_orders_lost && is_order) return {.status = status, .body = "no"};
            return GetParam().server(exchange, request);
        };
        Marketplace market(venue);
        market.exchange.parts = 0;
        LiveWallet wallet = market.open();
        const auto next_bar = [&] { return told_after_a_minute(market, wallet); };
        wallet.begin_run({});
        next_bar();
        for (const double target : {2.0, 0.0}) {
            are_orders_lost = true;
            EXPECT_TRUE(wallet.set_position({coin, target}));
            const Json state = *parse_json(wallet.snapshot_state().write());
            are_orders_lost = false;
            wallet = market.open();
            ASSERT_TRUE(wallet.restore_state(state));
            wallet.begin_run({});
            EXPECT_EQ(next_bar(), target > 0 ? "buy 2" : "sell ");
            EXPECT_NEAR(market.exchange.positions[coin], target, 1e-9);
            EXPECT_EQ(next_bar(), "");
        }
        wallet.end_run();
        are_orders_lost = true;
        EXPECT_FALSE(wallet.set_position({coin, 2}));
        are_orders_lost = false;
        EXPECT_EQ(next_bar(), "");
    }
}

// Its fate can become known on a bar on which the account can't be read, and so nothing is ordered.
TEST_P(LiveWallets, OrderAnewThoughTheAccountCannotBeReadAtFirst) {
    enum { healthy, dead, without_balances } state = healthy;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) -> http::Response {
        const bool asks_balances = request.address.contains("alance") || request.address.contains("/accounts");
        if (state == dead || (state == without_balances && asks_balances)) return {.status = 502, .body = "no"};
        return GetParam().server(exchange, request);
    };
    Marketplace market(venue);
    market.exchange.parts = 0;
    LiveWallet wallet = market.open();
    const auto next_bar = [&] { return told_after_a_minute(market, wallet); };
    wallet.begin_run({});
    next_bar();
    wallet.set_position({coin, 1});
    for (const double target : {3.0, 0.0}) {
        EXPECT_EQ(next_bar(), target > 0 ? "buy 1" : "");
        state = dead;
        EXPECT_TRUE(wallet.set_position({coin, target}));
        state = without_balances;
        EXPECT_EQ(next_bar(), "");
        EXPECT_TRUE(wallet.take_rejections().empty());
        state = healthy;
        EXPECT_EQ(next_bar(), target > 0 ? "buy 2" : "sell ");
        EXPECT_NEAR(market.exchange.positions[coin], target, 1e-9);
    }
}

// Whoever ends the program then would not know what he owns.
TEST_P(LiveWallets, WaitForTheFateOfAnOrderThoughTheProgramIsToEnd) {
    feed(100);
    market.network.is_interrupted = true;
    market.network.is_unanswered = [](const http::Request& request) { return request.is_sent_once; };
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    EXPECT_NEAR(wallet.position(coin).units, 2, 1e-9);
    feed(100);
    EXPECT_EQ(fills, "") << "nobody sees what an interrupted call gives";
    market.network.is_interrupted = false;
    feed(100);
    EXPECT_TRUE(fills.starts_with("buy 2 ")) << fills;

    // All else can wait for the next program.
    market.network.is_interrupted = true;
    market.network.is_unanswered = [](const http::Request&) { return true; };
    const std::int64_t started = exchange.now;
    EXPECT_FALSE(wallet.refresh_account());
    EXPECT_LT(exchange.now - started, 11'000);
}

// The market has moved on since the last bar, and one that is sized by that would cost more than there is.
TEST_P(LiveWallets, BuyWithAllTheirMoneyAtThePriceOfNow) {
    feed(100);
    exchange.prices[coin] = 103;
    EXPECT_TRUE(wallet.set(coin, Side::buy, Size::value_fraction(1.0)));
    EXPECT_NEAR(exchange.positions[coin] * 103, 98'500, 1'500);
}

TEST_P(LiveWallets, BuyMoreWithAShareOfTheFreeCash) {
    feed(100);
    wallet.set_position({coin, 600});
    wallet.set(coin, Side::buy, Size::funds_fraction(0.5));
    EXPECT_GT(wallet.position(coin).units, 700);
    wallet.set_limit(coin, Side::buy, Size::funds_fraction(0.5), 90);
    EXPECT_TRUE(resting().starts_with("buy ")) << resting();
}

TEST_P(LiveWallets, OrderNothingWhereTheAccountCannotBeRead) {
    wallet.refresh_account();
    wallet.begin_run({});
    market.network.faults = 1;
    feed(100);
    market.network.faults = 0;
    EXPECT_TRUE(wallet.set_position({coin, 1}));
    EXPECT_EQ(sent(), 0);
    EXPECT_FALSE(wallet.errors().empty());
    feed(100);
    EXPECT_EQ(fills, fill("buy 1 {} at 100, market 0", coin.str()));
    wallet.end_run();
    market.network.faults = 1;
    EXPECT_EQ(answer(wallet.set_position({coin, 2})), text(WalletError::venue_failure));
    EXPECT_EQ(wallet.take_rejections().size(), 1);
    EXPECT_EQ(sent(), 1);
}

TEST_P(LiveWallets, KeepTheStopOfAPositionThatCouldNotBeClosed) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    market.network.faults = 1;
    feed(100);
    market.network.faults = 0;
    EXPECT_TRUE(wallet.close(coin));
    EXPECT_FALSE(wallet.cancel_protective(coin));  // as strategies do after that
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    feed(100);
    EXPECT_EQ(fills, fill("sell 2 {} at 100, market 2", coin.str()));
    EXPECT_EQ(resting(), "");
}

TEST_P(LiveWallets, KeepTheStopThatWasToBeMovedWhereTheNewOneIsRefused) {
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    exchange.refused_price = 95;
    EXPECT_FALSE(wallet.set_stop(coin, 95, Size::position_fraction(1.0)));
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    exchange.refused_price = -1;
    feed(100);
    EXPECT_EQ(resting(), "sell 2 stop at 95");
}

TEST_P(LiveWallets, KeepTheStopOfTheChildWhoseNewOneIsRefused) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 5});
    feed(100);
    GuardedHolding parts[] = {{coin, 0, 2, {.stop = 90}}, {coin, 1, 3, {.stop = 80}}};
    wallet.guard_holdings(parts);
    exchange.refused_price = 85;
    parts[0].levels.stop = 91, parts[1].levels.stop = 85;
    wallet.guard_holdings(parts);
    EXPECT_EQ(resting(), "sell 2 stop at 91; sell 3 stop at 80");
}

TEST_P(LiveWallets, TakeNoPriceAndNoMoneyForNothing) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    market.network.is_unanswered = [&](const http::Request& request) {
        const bool asks = Network::asks_for({"market/tickers", "public/Ticker", "market/products"}, request);
        exchange.prices[coin] = asks ? 0 : 100;
        return false;
    };
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    market.network.is_unanswered = nullptr;
    exchange.prices[coin] = 100;
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    market.network.hides_money = true;
    feed(100);
    EXPECT_NEAR(wallet.equity(), 100'000, 1);
    EXPECT_FALSE(wallet.errors().empty());
}

TEST_P(LiveWallets, KeepTheStopOfWhatASaleHasLeft) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    exchange.parts = exchange.cut_offs = 1;  // the market has no more buyers
    EXPECT_TRUE(wallet.close(coin));
    EXPECT_FALSE(wallet.cancel_protective(coin));
    feed(100);
    EXPECT_EQ(resting(), fill("sell {} stop at 90", std::round(exchange.positions[coin] * 100) / 100));
}

TEST_P(LiveWallets, TradeWithAWrongClockAndASlowVenue) {
    market.network.clock_error = -100'000;
    feed(100);
    EXPECT_TRUE(wallet.errors().empty()) << wallet.errors().front();
    for (const std::int64_t slowness : {9'000, 0}) {
        market.network.slowness = slowness;
        EXPECT_TRUE(wallet.set_position({coin, exchange.positions[coin] + 1})) << wallet.errors().back();
    }
    EXPECT_EQ(sent(), 2);
}

TEST_P(LiveWallets, GuardWhatIsLeftAfterCoinsWereTakenAway) {
    if (!GetParam().is_spot) return;  // swaps can't be taken away
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    exchange.positions[coin] = 1.5;
    feed(100);
    EXPECT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
    EXPECT_EQ(resting(), "sell 1.5 stop at 90");
}

TEST_P(LiveWallets, SpendNoMoreThanThereIs) {
    feed(100);
    wallet.set(coin, Side::buy, Size::value_fraction(1.0));
    feed(100);
    EXPECT_EQ(sent(), 1);
    EXPECT_GT(wallet.position(coin).units, 970);
    if (GetParam().is_spot) {
        EXPECT_GT(exchange.cash, 0);
        EXPECT_EQ(answer(wallet.set_position({coin, 5'000})), text(WalletError::insufficient_funds));
        EXPECT_TRUE(wallet.set_position({coin, -1}));
        EXPECT_EQ(wallet.take_rejections().back().error, WalletError::unsupported);
        EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
    }
}

TEST_P(LiveWallets, CarryNoMoreThanTheirMoneyWhereAPositionTurnsRound) {
    if (GetParam().is_spot) return;
    const Size all = Size::value_fraction(1.0);
    wallet.begin_run({});
    feed(100);
    wallet.set(coin, Side::buy, all);
    feed(100);
    wallet.gather_orders({});
    wallet.set(market.symbol(1), Side::sell, all);
    wallet.set(coin, Side::sell, all);
    wallet.send_orders();
    EXPECT_NEAR(exchange.positions[market.symbol(1)], -999, 1);
    EXPECT_NEAR(exchange.positions[coin], 0, 1);
}

// By hand, and through another program.
TEST_P(LiveWallets, TellFillsOfOrdersThatWerePlacedElsewhere) {
    feed(100);
    EXPECT_EQ(fills, "");
    exchange.trade_as_user(coin, 2);
    feed(100);
    EXPECT_EQ(fills, fill("buy 2 {} at 100, market 0", coin.str()));
    feed(100);
    EXPECT_EQ(fills, "");
}

// The account is read anew after them, and that can fail.
TEST_P(LiveWallets, TellTheNextProcessOfFillsThatWereSeenAndNotTold) {
    bool is_down = false;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) -> http::Response {
        if (is_down) return {.status = 502, .body = "bad gateway"};
        is_down = request.address.contains("fills") || request.address.contains("TradesHistory");
        return GetParam().server(exchange, request);
    };
    Marketplace market(venue);
    LiveWallet last = market.open();
    const auto look = [&](LiveWallet& wallet) {
        is_down = false;
        market.network.pass(60'000);
        return told(wallet.advance(market.bars()));
    };
    look(last);
    market.exchange.trade_as_user(coin, 3);
    EXPECT_EQ(look(last), "");
    LiveWallet next = market.open();
    ASSERT_TRUE(next.restore_state(last.snapshot_state()));
    EXPECT_EQ(look(next), fill("buy 3 {} at 100, market 0", coin.str()));
}

TEST_P(LiveWallets, TellOnceMoreWhatHappenedSinceARestoredState) {
    feed(100);
    const Json state = wallet.snapshot_state();
    wallet.set_limit(coin, Side::buy, Size::units(4), 95);
    exchange.parts = 1;
    feed(94);
    EXPECT_FALSE(fills.empty());
    exchange.parts = 0;
    exchange.trade_as_user(market.symbol(1), 2);
    market.network.pass(2'000);
    wallet.set_position({market.symbol(2), 3});  // which reads the account
    ASSERT_TRUE(wallet.restore_state(state));
    std::map<Symbol, double> bought;
    for (int look = 0; look < 2; ++look) {
        market.network.pass(60'000);
        for (const Fill& fill : wallet.advance(market.bars())) bought[fill.symbol] += fill.signed_units();
    }
    for (const auto& [symbol, units] : exchange.positions) EXPECT_NEAR(bought[symbol], units, 1e-9);
}

// What the user orders between two parts of a run is not the run's expense, however much of it has traded by then.
TEST_P(LiveWallets, ChargeARunForItsOwnOrdersAlone) {
    wallet.begin_run({});
    feed(100);
    const Json state = wallet.snapshot_state();
    const double equity = wallet.equity();
    wallet.end_run();
    wallet.set_limit(coin, Side::buy, Size::units(4), 95);
    exchange.parts = 1;
    feed(94);
    ASSERT_TRUE(wallet.restore_state(state));
    wallet.begin_run({});
    feed(94);
    EXPECT_NEAR(wallet.equity(), equity, 1e-6);
}

TEST_P(LiveWallets, TellARunWhatAnOrderOfItsUserHasClosed) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    feed(100);
    const Json state = wallet.snapshot_state();
    wallet.end_run();
    wallet.set_limit(coin, Side::buy, Size::units(0), 105);
    EXPECT_EQ(resting(), "sell 2 limit at 105");
    ASSERT_TRUE(wallet.restore_state(state));
    wallet.begin_run({});
    feed(110);
    EXPECT_EQ(fills, fill("sell 2 {} at 110, liquidation 2", coin.str()));
    EXPECT_EQ(wallet.position(coin).units, 0);
    EXPECT_NEAR(wallet.equity(), exchange.cash, 1e-6);
    wallet.end_run();
    feed(110);
    EXPECT_EQ(fills, fill("sell 2 {} at 110, limit 1", coin.str())) << "and its user, too";
}

TEST_P(LiveWallets, ReplaceALimitOnlyByAnother) {
    feed(100);
    const Submission first = wallet.set_limit(coin, Side::buy, Size::units(2), 95);
    EXPECT_EQ(answer(wallet.set_limit(coin, Side::buy, Size::units(2), 95)), answer(first));
    EXPECT_EQ(resting(), "buy 2 limit at 95");
    wallet.set_limit(coin, Side::buy, Size::units(1), 96);
    EXPECT_EQ(resting(), "buy 1 limit at 96");
    EXPECT_TRUE(wallet.cancel_limit(coin));
    EXPECT_TRUE(wallet.cancel({777}));
    EXPECT_EQ(resting(), "");
    EXPECT_EQ(answer(wallet.set_limit(coin, Side::buy, Size::units(1), 0)), text(WalletError::venue_failure));
    EXPECT_EQ(wallet.errors().back(), "decode error: limit price must be positive, got 0");
}

// Whoever feeds the prices of another coin would buy a hundred times what he wants, and a share of a price is none.
TEST_P(LiveWallets, RefuseWhatCanOnlyBeAMistake) {
    feed(100);
    const SymbolBar wrong[] = {{coin, {2, 2, 2, 2, 1}}};
    for (const bool is_run : {false, true}) {
        if (is_run) wallet.begin_run({});
        wallet.advance(wrong);
        EXPECT_FALSE(wallet.set_position({coin, 2}));
        EXPECT_TRUE(wallet.errors().back().contains("was fed at 2, and its venue trades it at 100"));
    }
    wallet.end_run();
    feed(100);
    EXPECT_EQ(wallet.set(coin, Side::buy, Size::value_fraction(5)).has_value(), !GetParam().is_spot);
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    EXPECT_FALSE(wallet.set_stop(coin, 0.95, Size::position_fraction(1.0)));
    wallet.advance(wrong);
    EXPECT_TRUE(wallet.close(coin)) << "who wants to be out gets out";
    EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
}

TEST_P(LiveWallets, RefuseByHandWhatCanNeverTrade) {
    feed(100);
    EXPECT_EQ(answer(wallet.set_position({coin, 0.001})), text(WalletError::venue_failure));
    EXPECT_TRUE(wallet.errors().back().ends_with("is below what its venue trades"));
    // Nobody wants the larger one any more.
    EXPECT_TRUE(wallet.set_limit(coin, Side::buy, Size::units(5), 95));
    EXPECT_EQ(answer(wallet.set_limit(coin, Side::buy, Size::units(0.001), 95)),
              text(WalletError::venue_failure));
    EXPECT_EQ(resting(), "");
    if (GetParam().is_spot) {
        EXPECT_EQ(answer(wallet.set_position({coin, -1})), text(WalletError::unsupported));
        EXPECT_EQ(answer(wallet.set_limit(coin, Side::sell, Size::units(1), 105)),
                  text(WalletError::unsupported));
        EXPECT_TRUE(wallet.errors().back().contains("can't be sold short"));
        // Whoever leaves all that he has goes on behind what is too little to be sold.
        exchange.trade_as_user(market.symbol(1), 0.0005);
        feed(100);
        EXPECT_TRUE(wallet.close(market.symbol(1)));
        EXPECT_TRUE(wallet.errors().back().ends_with("is below what its venue trades"));
    }
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    EXPECT_TRUE(wallet.set_position({coin, 2.00001})) << "a part of a lot is no order";
    EXPECT_EQ(sent(), 2);
}

// It holds the coins, and in a run it could sell those of the user after that.
TEST_P(LiveWallets, SellWhatALimitWasToSell) {
    if (!GetParam().is_spot) return;
    exchange.trade_as_user(coin, 3);
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 4});
    wallet.set_limit(coin, Side::buy, Size::units(1), 105);
    wallet.set_position({coin, 2});
    feed(106);
    EXPECT_NEAR(exchange.positions[coin], 5, 1e-9);
    wallet.end_run();
    wallet.set_limit(coin, Side::buy, Size::units(0), 110);
    EXPECT_TRUE(wallet.close(coin));
    EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
}

// The price can get to both before anybody looks. By hand, all that is there is the user's.
TEST_P(LiveWallets, SellNothingTwiceWhereALimitRestsBesideAStop) {
    struct Case {
        double users, kept, first;
    };
    for (const auto& [users, kept, first] :
         {Case{0, 0, 80}, {0, 0, 120}, {0, 1, 80}, {3, 0, 80}, {3, 0, 120}, {3, 1, 80}, {3, 1, 120}}) {
        for (const bool is_run : {true, false}) {
            SCOPED_TRACE(fill("{} {} {} {}", users, kept, first, is_run));
            Marketplace market(GetParam());
            market.exchange.parts = 0;
            market.exchange.trade_as_user(coin, users);
            LiveWallet wallet = market.open();
            wallet.begin_run({});
            wallet.advance(market.bars());
            wallet.set_position({coin, 2});
            wallet.set_stop(coin, 90, Size::position_fraction(1.0));
            if (!is_run) wallet.end_run();
            EXPECT_TRUE(wallet.set_limit(coin, Side::buy, Size::units(kept), 110));
            for (const double price : {first, 200 - first}) {
                market.exchange.prices[coin] = price;
                market.exchange.trade_on();
            }
            EXPECT_GE(market.exchange.positions[coin], is_run ? users : 0);
            EXPECT_LT(market.exchange.positions[coin], users + 2);
        }
    }
}

TEST_P(LiveWallets, CancelWhateverRests) {
    feed(100);
    wallet.set_position({coin, 2});
    const Submission stop = wallet.set_stop(coin, 90, Size::position_fraction(1.0)),
                     target = wallet.set_take_profit(coin, 110, Size::position_fraction(1.0));
    EXPECT_TRUE(wallet.cancel(*target));
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    EXPECT_TRUE(wallet.cancel(*stop));
    EXPECT_EQ(resting(), "");
    EXPECT_TRUE(wallet.cancel(*wallet.set_limit(coin, Side::buy, Size::units(3), 95)));
    EXPECT_EQ(resting(), "");
    wallet.close(coin);
    EXPECT_TRUE(wallet.set_limit(coin, Side::buy, Size::units(3), 95));
    wallet.flatten();
    EXPECT_EQ(resting(), "") << "whoever closes all holds nothing here";
}

// However a position ends, its stop and its take-profit must not sell what is bought next.
TEST_P(LiveWallets, GuardNoPositionByTheStopsOfTheOneBefore) {
    for (const double sold_at : {80, 100, 120}) {
        feed(100);
        wallet.set_position({coin, 2});
        wallet.set_stop(coin, 90, Size::units(2));
        wallet.set_take_profit(coin, 110, Size::units(2));
        feed(sold_at);
        if (sold_at == 100) exchange.trade_as_user(coin, -2);
        feed(100);
        wallet.set_position({coin, 3});
        feed(100);
        EXPECT_EQ(resting(), "") << sold_at;
        wallet.close(coin);
    }
}

// It is known only later that the position has turned round. By then its old stop would end it at once.
TEST_P(LiveWallets, GuardNoShortByTheStopOfALong) {
    if (GetParam().is_spot) return;
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    feed(100);
    market.network.is_unanswered = [is_on = false](const http::Request& request) mutable {
        return is_on |= request.body.contains("optimal_limit_ioc");
    };
    EXPECT_TRUE(wallet.set_position({coin, -3}));
    market.network.is_unanswered = {};
    for (int bar = 0; bar < 2; ++bar) feed(100);
    EXPECT_NEAR(exchange.positions[coin], -3, 1e-9);
    EXPECT_EQ(resting(), "");
}

// Where it is a limit order, it rests on above the market, and the position falls with that.
TEST_P(LiveWallets, LeaveWhereAPriceHasJumpedOverAStop) {
    for (const bool takes_profit : {false, true}) {
        wallet.begin_run({});
        feed(100);
        wallet.set_position({coin, 2});
        wallet.set_stop(coin, 90, Size::position_fraction(1.0));
        if (takes_profit) wallet.set_take_profit(coin, 120, Size::position_fraction(1.0));
        feed(100);
        feed(80);
        if (fills.empty()) feed(79);
        EXPECT_TRUE(fills.starts_with("sell 2 ") && fills.contains("stop")) << fills;
        EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
        EXPECT_EQ(resting(), "");
        wallet.end_run();
    }
}

// Yesterday's close may be beyond a stop that the market has not reached.
TEST_P(LiveWallets, LeaveByThePriceOfTheVenueAndNotByOneThatWasFed) {
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    wallet.set_take_profit(coin, 110, Size::position_fraction(1.0));
    const std::size_t before = sent();
    for (const double fed : {80, 120}) {
        market.network.pass(60'000);
        wallet.update(coin, {fed, fed, fed, fed, 1});
        EXPECT_EQ(sent(), before) << fed;
    }
    wallet.begin_run({});
    wallet.update(coin, {80, 80, 80, 80, 1});
    wallet.set_position({coin, 1});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    EXPECT_NEAR(wallet.position(coin).units + exchange.positions[coin], 3, 1e-9);
    exchange.prices[coin] = 89;
    exchange.trade_on();
    wallet.poll_fills();
    EXPECT_EQ(wallet.position(coin).units, 0);
}

TEST_P(LiveWallets, GuardAPositionThoughTheProcessDiesWhileAStopIsMoved) {
    if (GetParam().is_spot) return;  // the old stop holds the coins
    bool dies = false;
    Venue venue = GetParam();
    venue.server = [&](Exchange& exchange, const http::Request& request) {
        if (dies && request.address.ends_with("cancel-algos")) throw Killed();
        return GetParam().server(exchange, request);
    };
    for (const double user_holds : {0, 3}) {  // which two stops could sell
        Marketplace market(venue);
        market.exchange.parts = 0;
        market.exchange.trade_as_user(coin, user_holds);
        LiveWallet killed = market.open();
        killed.begin_run({});
        killed.advance(market.bars());
        killed.set_position({coin, 2});
        killed.set_stop(coin, 90, Size::position_fraction(1.0));
        const Json state = killed.snapshot_state();
        dies = true;
        EXPECT_THROW(killed.set_stop(coin, 95, Size::position_fraction(1.0)), Killed);
        dies = false;
        market.exchange.prices[coin] = 85;
        market.exchange.trade_on();
        EXPECT_NEAR(market.exchange.positions[coin], user_holds, 1e-9);

        LiveWallet next = market.open();
        ASSERT_TRUE(next.restore_state(state));
        next.begin_run({});
        const std::string told = torvex::told(next.advance(market.bars()));
        EXPECT_TRUE(told.contains(fill("sell 2 {} at 85, stop", coin.str()))) << told;
        EXPECT_EQ(next.position(coin).units, 0);
    }
}

// Between two bars the price can get to both, and beside the run's units lie those of its user.
TEST_P(LiveWallets, SellNothingTwiceWhereAStopAndATakeProfitDifferInSize) {
    exchange.trade_as_user(coin, 3);
    struct Case {
        double stop, target;
    };
    for (const auto& [stop, target] : {Case{1, 0.5}, {0.5, 1}, {0.6, 0.8}, {0.5, 0.5}}) {
        for (const double reached : {80, 120}) {
            feed(100);
            wallet.begin_run({});
            feed(100);
            wallet.set_position({coin, 2});
            wallet.set_stop(coin, 90, Size::position_fraction(stop));
            wallet.set_take_profit(coin, 110, Size::position_fraction(target));
            for (const double price : {reached, 200 - reached}) {
                exchange.prices[coin] = price;
                exchange.trade_on();
                if (GetParam().is_spot) continue;  // the target is only watched
                const double by_one = price == 80 ? stop : target, by_other = price == 80 ? target : stop;
                const double sold = price == reached ? by_one : std::fmin(by_one + by_other, 1);
                EXPECT_NEAR(exchange.positions[coin], 5 - 2 * sold, 1e-9) << stop << " " << target;
            }
            for (int bar = 0; bar < 2; ++bar) feed(100);
            EXPECT_NEAR(exchange.positions[coin] - 3, wallet.position(coin).units, 1e-9);
            wallet.flatten();
            EXPECT_NEAR(exchange.positions[coin], 3, 1e-9);
            wallet.end_run();
        }
    }
}

// 0.1 and 0.5 are less than 0.6 by a rounding. A stop for the child would open a short.
TEST_P(LiveWallets, GuardNothingOfWhatARoundingLeaves) {
    if (GetParam().is_spot) return;
    wallet.begin_run({});
    for (const double units : {0.1, 0.6}) {
        feed(100);
        wallet.set_position({coin, units});
    }
    GuardedHolding part{coin, 0, 0.6, {.stop = 90}};
    wallet.guard_holdings({&part, 1});
    EXPECT_EQ(resting(), "sell 0.6 stop at 90");
    wallet.close(coin);
    EXPECT_EQ(resting(), "");
}

// The next one still has the state from before they closed a child's part, the first of them not to its end.
TEST_P(LiveWallets, GuardNothingThatDeadProcessesHaveSold) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 5});
    feed(100);
    GuardedHolding parts[] = {{coin, 0, 2, {.stop = 90}}, {coin, 1, 3, {.stop = 80}}};
    wallet.guard_holdings(parts);
    feed(100);
    EXPECT_EQ(resting(), "sell 2 stop at 90; sell 3 stop at 80");
    const Json state = wallet.snapshot_state();
    for (const bool is_cut_off : {true, false, false}) {
        wallet = market.open();
        ASSERT_TRUE(wallet.restore_state(state));
        wallet.begin_run({});
        exchange.parts = is_cut_off;
        market.network.pass(60'000);
        parts[0] = {coin, 0, 2, {.stop = 105}, parts[0].order};
        for (const Fill& fill : wallet.advance(market.bars())) {
            EXPECT_EQ(fill.id, parts[0].order) << "a portfolio knows the child by that";
            parts[0].units += fill.signed_units();
        }
        wallet.guard_holdings(parts);
        for (Exchange::Order& order : exchange.orders) order.is_open &= order.price > 0;
        EXPECT_EQ(exchange.positions[coin] > 3 + 1e-9, is_cut_off);
        EXPECT_GE(exchange.positions[coin], 3 - 1e-9);
    }
    EXPECT_EQ(resting(), "sell 3 stop at 80");
}

// The state of the next one is older than they are: it knows the part as it was asked for, and no stop.
TEST_P(LiveWallets, LeaveTheStopsOfADeadProcessAloneUntilAStrategySpeaks) {
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    feed(100);
    GuardedHolding part{coin, 0, 1.5};
    wallet.guard_holdings({&part, 1});
    const Json state = wallet.snapshot_state();
    part = {coin, 0, 2, {.stop = 90}};
    wallet.guard_holdings({&part, 1});

    const std::size_t before = sent();
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(state));
    wallet.begin_run({});
    feed(100);
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    part.order.reset();
    wallet.guard_holdings({&part, 1});
    EXPECT_EQ(resting(), "sell 2 stop at 90");
    EXPECT_EQ(sent(), before);
}

// It says nothing of what it no longer holds.
TEST_P(LiveWallets, TakeBackTheStopOfADeadProcessWhereNothingIsLeft) {
    if (GetParam().is_spot) return;  // where none can rest without coins
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    feed(100);
    const Json state = wallet.snapshot_state();
    wallet.set_stop(coin, 90, Size::position_fraction(1));
    exchange.trade_as_user(coin, -2);
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(state));
    wallet.begin_run({});
    for (int bar = 0; bar < 2; ++bar) feed(100);
    EXPECT_EQ(resting(), "");
}

// What a part comes to was worked out by the last close, and its order is sized by the price of now.
TEST_P(LiveWallets, GuardAllThatTheOrderOfAPartHasBrought) {
    wallet.begin_run({});
    feed(100);
    exchange.prices[coin] = 95;
    GuardedHolding part{coin, 0, 100, {.stop = 90}};
    wallet.gather_orders({});
    EXPECT_TRUE(wallet.set(coin, Side::buy, Size::value_fraction(0.1)));
    wallet.guard_holdings({&part, 1});
    wallet.send_orders();
    EXPECT_GT(exchange.positions[coin], 105);
    EXPECT_EQ(resting(), fill("sell {} stop at 90", std::round(exchange.positions[coin] * 1e6) / 1e6));
}

// Its stop would buy what nobody has sold.
TEST_P(LiveWallets, GuardNothingThatWasRefused) {
    if (GetParam().is_spot) return;
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    feed(100);
    GuardedHolding parts[] = {{coin, 0, 2, {.stop = 90}}, {coin, 1, -3, {.stop = 110}}};
    wallet.gather_orders({.is_fitted = true});
    EXPECT_TRUE(wallet.set_position({coin, -1}));
    wallet.guard_holdings(parts);
    exchange.refused = coin;
    wallet.send_orders();
    exchange.refused.reset();
    feed(100);
    EXPECT_EQ(resting(), "sell 2 stop at 90");
}

// The price is beyond the stop of the first, whose units the venue doesn't take in one order.
TEST_P(LiveWallets, GuardSiblingsOfWhoLeavesBySeveralOrders) {
    exchange.largest = 5;
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 10});
    feed(100);
    GuardedHolding parts[] = {{coin, 0, 6, {.stop = 110}}, {coin, 1, 4, {.stop = 70}}};
    wallet.guard_holdings(parts);
    feed(100);
    EXPECT_NEAR(exchange.positions[coin], 4, 1e-9);
    EXPECT_EQ(resting(), "sell 4 stop at 70");
}

// Both have grown before a process died, and their stops have traded since: the first for a little more than is known of it.
// That is no short, against which the second would hold something.
TEST_P(LiveWallets, SellNothingMoreOnceTheStopsOfADeadProcessHaveTraded) {
    exchange.trade_as_user(coin, 3);
    wallet.begin_run({});
    const auto hold = [&](double first, double second) {
        feed(100);
        wallet.set_position({coin, first + second});
        GuardedHolding parts[] = {{coin, 0, first, {.stop = 90}}, {coin, 1, second, {.stop = 80}}};
        wallet.guard_holdings(parts);
        feed(100);
    };
    hold(19.985, 30.015);
    const Json state = wallet.snapshot_state();
    hold(20, 35);
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(state));
    exchange.prices[coin] = 75;
    exchange.trade_on();
    wallet.begin_run({});
    for (int bar = 0; bar < 3; ++bar) feed(75);
    EXPECT_NEAR(exchange.positions[coin], 3, 1e-9);
}

TEST_P(LiveWallets, GuardAfterARunNoMoreThanItHasLeft) {
    exchange.trade_as_user(coin, 3);
    for (const double reached : {85, 115}) {
        feed(100);
        wallet.begin_run({});
        feed(100);
        wallet.set_position({coin, 2});
        wallet.set_stop(coin, 90, Size::position_fraction(1.0));
        wallet.set_take_profit(coin, 110, Size::position_fraction(1.0));
        wallet.end_run();
        for (const double price : {100., reached, 100., 200 - reached, 100.}) feed(price);
        EXPECT_NEAR(exchange.positions[coin], 3, 1e-9) << reached;
        EXPECT_EQ(resting(), "");
    }
}

// What is placed anew by hand still holds the coins, or closes a later position, if the run does not know it.
// The marks of older builds had a digit more.
TEST_P(LiveWallets, GuardWhatARunOfAnOlderBuildHasLeft) {
    exchange.trade_as_user(coin, 10);
    wallet.begin_run({});
    feed(100);
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    wallet.end_run();
    std::string state = wallet.snapshot_state().write();
    const std::string older = exchange.orders.back().client_id.substr(0, 11), mark = older.substr(0, 10);
    for (std::size_t at = 0; (at = state.find(mark + '"', at)) != std::string::npos; at += older.size())
        state.replace(at, mark.size(), older);
    wallet = market.open();
    ASSERT_TRUE(wallet.restore_state(*parse_json(state)));
    feed(100);
    exchange.orders.back().is_open = false;  // its user has cancelled the stop
    for (int bar = 0; bar < 3; ++bar) feed(85);
    EXPECT_NEAR(exchange.positions[coin], 10, 1e-9);
}

TEST_P(LiveWallets, LeaveAPositionThatItsUserHasMadeSmallerMeanwhile) {
    for (const bool is_same_process : {true, false}) {
        for (const double stop : {90, 95}) {
            feed(100);
            wallet.begin_run({});
            feed(100);
            wallet.set_position({coin, 2});
            wallet.set_stop(coin, 90, Size::position_fraction(1.0));
            wallet.poll_fills();
            const Json state = wallet.snapshot_state();

            LiveWallet other = market.open();
            ASSERT_TRUE(other.restore_state(state));
            LiveWallet& by_hand = is_same_process ? wallet : other;
            by_hand.end_run();
            by_hand.advance(market.bars());
            EXPECT_TRUE(by_hand.set_position({coin, 1}));
            if (stop != 90) {
                EXPECT_TRUE(by_hand.set_stop(coin, stop, Size::position_fraction(1.0)));
            }
            EXPECT_EQ(resting(), fill("sell 1 stop at {}", stop));

            ASSERT_TRUE(wallet.restore_state(state));
            wallet.begin_run({});
            feed(100);
            EXPECT_TRUE(fills.starts_with("sell 1 ")) << fills;
            EXPECT_TRUE(wallet.close(coin));
            EXPECT_NEAR(exchange.positions[coin], 0, 1e-9);
            EXPECT_EQ(resting(), "");
            wallet.end_run();
        }
    }
}

TEST_P(LiveWallets, CountWhatWasJustTradedWhereBalancesAreLate) {
    exchange.trade_as_user(coin, 3);
    exchange.lateness = 3'000;
    feed(100);
    for (const double target : {5, 4, 0}) {
        const std::size_t before = sent();
        for (int look = 0; look < 5; ++look) {
            EXPECT_TRUE(wallet.set_position({coin, target}));
            EXPECT_NEAR(wallet.position(coin).units, target, 1e-9);
            EXPECT_NEAR(wallet.equity(), exchange.cash + target * 100, 1e-6);
            market.network.pass(1'200);
        }
        EXPECT_EQ(sent(), before + 1);
        EXPECT_NEAR(exchange.positions[coin], target, 1e-9);
    }
}

// A strategy that held it would never enter again.
TEST_P(LiveWallets, HoldNothingWhereWhatIsLeftCannotBeSold) {
    if (!GetParam().is_spot) return;  // one lot can be sold there
    struct Case {
        double bought, left, price;
    };
    for (const auto& [bought, left, price] : {Case{2.0004, 0.0004, 100}, {0.012, 0, 30}}) {
        feed(100);
        wallet.begin_run({});
        feed(100);
        wallet.set_position({coin, bought});
        wallet.poll_fills();
        feed(price);
        const double equity = wallet.equity();
        wallet.set_position({coin, left});
        wallet.set_stop(coin, 20, Size::position_fraction(1.0));
        const std::string sold = told(wallet.poll_fills());
        EXPECT_TRUE(sold.starts_with(fill("sell {} {} at {}, market", bought, coin.str(), price))) << sold;
        EXPECT_EQ(wallet.position(coin).units, 0);
        EXPECT_TRUE(wallet.positions().empty());
        EXPECT_GT(exchange.positions[coin], 0);
        EXPECT_NEAR(wallet.equity(), equity, 0.3);
        wallet.set_position({coin, 3});
        feed(price);
        EXPECT_TRUE(fills.starts_with(fill("buy 3 {} at {}, market", coin.str(), price))) << fills;
        EXPECT_NEAR(exchange.positions[coin], 3, 1e-9);
        EXPECT_EQ(resting(), "");
        wallet.close(coin);
        wallet.end_run();
    }
}

TEST(KrakenAccounts, NeedAKeyOfTheirOwn) {
    Marketplace market(venues()[1]);
    market.exchange.last_nonce = 1'800'000'000'000'000;  // of a program that counts microseconds
    EXPECT_EQ(market.open().refresh_account().error().text,
              "http 200: EAPI:Invalid nonce — another program uses this API key: give each its own");
}

// Where the price has left the venue's band, it is cancelled, or rests at the edge. Who only looks on the next day no longer
// finds one that was cancelled.
TEST(OkxAccounts, GuardAnewWhereTheOrderOfAStopHasNotTraded) {
    for (const bool is_cancelled : {true, false}) {
        for (const bool is_run : {true, false}) {
            Marketplace market(venues()[0]);
            market.exchange.parts = 0;
            LiveWallet wallet = market.open();
            if (is_run) wallet.begin_run({});
            wallet.advance(market.bars());
            const Symbol coin = market.symbol(0);
            wallet.set_position({coin, 2});
            wallet.set_stop(coin, 90, Size::position_fraction(1.0));
            Exchange::Order& stop = market.exchange.orders.back();
            market.exchange.trigger(stop);
            stop.limit = 120;
            stop.is_open = !is_cancelled;
            market.network.pass(24 * 3'600'000);
            wallet.advance(market.bars());
            EXPECT_TRUE(market.exchange.orders.back().is_open);
            EXPECT_EQ(!wallet.errors().empty(), is_cancelled) << "who looks can see that";
            EXPECT_TRUE(wallet.close(coin));
            EXPECT_NEAR(market.exchange.positions[coin], 0, 1e-9);
        }
    }
}

TEST(OkxAccounts, TradeAndGuardInPartsWhatIsTooLargeForOneOrder) {
    Marketplace market(venues()[0]);
    market.exchange.parts = 0;
    market.exchange.cash = 1e6;
    LiveWallet wallet = market.open();
    const Symbol coin = market.symbol(0);
    for (const bool is_run : {false, true}) {
        if (is_run) wallet.begin_run({});
        wallet.advance(market.bars());
        EXPECT_TRUE(wallet.set_position({coin, 5'000}));
        EXPECT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
        EXPECT_NEAR(market.exchange.positions[coin], 5'000, 1e-9);
        double guarded = 0;
        for (const Exchange::Order& order : market.exchange.orders) guarded += order.is_open ? order.units : 0;
        EXPECT_NEAR(guarded, 5'000, 1e-9);
        EXPECT_TRUE(told(wallet.poll_fills()).starts_with("buy 5000 "));
        market.exchange.parts = market.exchange.cut_offs = is_run;  // the market has too few buyers
        EXPECT_TRUE(wallet.close(coin));
        for (int bar = 0; bar < 50; ++bar) {
            market.network.pass(60'000);
            wallet.advance(market.bars());
            if (is_run) wallet.close(coin);  // as strategies do until they are out
        }
        EXPECT_LT(market.exchange.positions[coin], 0.1);
    }
}

// What has traded by then is the strategy's, though the venue takes no more.
TEST(OkxAccounts, TellThePiecesThatTradedBeforeOneWasRefused) {
    Venue refusing = venues()[0];
    int taken = 0;
    refusing.server = [&](Exchange& exchange, const http::Request& request) {
        const bool is_order = request.address.ends_with("/trade/order") && !request.body.empty();
        if (is_order && taken++ == 2)
            return http::Response{.status = 200, .body = R"({"code": "1", "data": [{"sCode": "51008"}]})"};
        return venues()[0].server(exchange, request);
    };
    Marketplace market(refusing);
    market.exchange.parts = 0;
    market.exchange.cash = 1e6;
    LiveWallet wallet = market.open();
    wallet.begin_run({});
    wallet.advance(market.bars());
    EXPECT_TRUE(wallet.set_position({market.symbol(0), 5'000}));
    const std::vector<Fill> fills = wallet.poll_fills();
    ASSERT_EQ(fills.size(), 1);
    EXPECT_LT(fills[0].units, 5'000);
    EXPECT_NEAR(fills[0].units, market.exchange.positions[market.symbol(0)], 1e-9);
    EXPECT_NEAR(wallet.position(market.symbol(0)).units, fills[0].units, 1e-9);
}

// Venues change them while a process goes on.
TEST(OkxAccounts, GoByTheLotsOfNow) {
    Venue changing = venues()[0];
    bool has_changed = false;
    changing.server = [&](Exchange& exchange, const http::Request& request) {
        const bool is_broken = request.body.contains("\"sz\":\"") && !request.body.contains("0\",\"tdMode\"");
        if (has_changed && is_broken)
            return http::Response{.status = 200, .body = R"({"code": "1", "data": [{"sCode": "51121"}]})"};
        http::Response response = venues()[0].server(exchange, request);
        const std::size_t lot = response.body.find(R"("lotSz":"0.1")");
        if (has_changed && lot != std::string::npos) response.body.replace(lot, 13, R"("lotSz":"10")");
        return response;
    };
    for (const std::int64_t length_of_bar : {86'400'000, 60'000}) {
        has_changed = false;
        Marketplace market(changing);
        market.exchange.parts = 0;
        const Symbol coin = market.symbol(0);
        LiveWallet wallet = market.open();
        const auto next_bar = [&] {
            market.network.pass(length_of_bar);
            wallet.advance(market.bars());
        };
        next_bar();
        EXPECT_TRUE(wallet.set_position({coin, 5.55}));
        has_changed = true;
        next_bar();
        EXPECT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
        EXPECT_NEAR(market.exchange.orders.back().units, 5, 1e-9);
        EXPECT_TRUE(wallet.close(coin));
        EXPECT_NEAR(market.exchange.positions[coin], 0.55, 1e-9);
    }
}

// What is there no more isn't the user's, and what he brings isn't the run's.
TEST(OkxAccounts, GoByTheMoneyOfTheirRun) {
    std::string late;
    bool is_late = false;
    Venue slow = venues()[0];
    slow.server = [&](Exchange& exchange, const http::Request& request) {
        http::Response response = venues()[0].server(exchange, request);
        if (!request.address.ends_with("/positions")) return response;
        if (is_late) response.body = late;
        late = response.body;
        return response;
    };
    Marketplace market(slow);
    market.exchange.parts = market.exchange.fee_rate = 0;
    const Symbol coin = market.symbol(0);
    LiveWallet wallet = market.open();
    const auto next_bar = [&] {
        market.network.pass(60'000);
        wallet.advance(market.bars());
        return wallet.equity();
    };
    next_bar();
    wallet.begin_run({});
    next_bar();
    EXPECT_TRUE(wallet.set_position({coin, -300}));
    EXPECT_NEAR(next_bar(), 100'000, 1e-6);
    is_late = true;
    EXPECT_TRUE(wallet.close(coin));
    market.network.pass(6'000);
    wallet.advance(market.bars());
    EXPECT_NEAR(wallet.equity(), 100'000, 1e-6);
    is_late = false;
    EXPECT_NEAR(next_bar(), 100'000, 1e-6);
    EXPECT_NEAR(next_bar(), 100'000, 1e-6);

    market.exchange.bring(900'000);
    EXPECT_NEAR(next_bar(), 100'000, 1e-6);
    market.exchange.bring(-800'000);
    EXPECT_NEAR(next_bar(), 100'000, 1e-6);
    market.exchange.bring(-150'000);
    EXPECT_NEAR(next_bar(), 50'000, 1e-6) << "he has taken some of the run's";
}

// The venue may not find the order that a stop has placed in the moment in which it trades, and tell of a part by then.
TEST(OkxAccounts, SellNoMoreThanAStopWasFor) {
    Marketplace market(venues()[0]);
    market.exchange.parts = 0;
    const Symbol coin = market.symbol(0);
    market.exchange.trade_as_user(coin, 3);
    LiveWallet wallet = market.open();
    wallet.begin_run({});
    wallet.advance(market.bars());
    wallet.set_position({coin, 2});
    wallet.set_stop(coin, 90, Size::position_fraction(1.0));
    wallet.poll_fills();
    market.network.pass(60'000);

    market.exchange.prices[coin] = 85;
    market.exchange.parts = 1;
    market.exchange.trade_on();
    for (int look = 0; look < 3; ++look) {
        wallet.poll_fills();
        market.exchange.settle();
        market.network.pass(60'000);
    }
    EXPECT_NEAR(market.exchange.positions[coin], 3, 1e-9);
}

// A killed process would buy twice else, and nobody would sell the first half.
TEST(KrakenAccounts, FindTheOrdersOfAPairHoweverItIsWritten) {
    Marketplace market(venues()[1]);
    market.exchange.parts = 0;
    const Symbol coin("XXBTZUSD");
    const std::vector<SymbolBar> bars{{coin, {100, 100, 100, 100, 1}}};
    for (const bool is_run : {true, false}) {
        LiveWallet killed = market.open();
        if (is_run) killed.begin_run({});
        killed.advance(bars);
        const Json state = killed.snapshot_state();
        killed.set_position({coin, 2});
        killed.set_stop(coin, 90, Size::position_fraction(1.0));
        LiveWallet next = market.open();
        ASSERT_TRUE(next.restore_state(state));
        if (is_run) next.begin_run({});
        EXPECT_EQ(told(next.advance(bars)), "buy 2 XXBTZUSD at 100, market 0");
        EXPECT_EQ(next.position(coin).units, 2);
        EXPECT_TRUE(next.close(coin));
        EXPECT_NEAR(market.exchange.positions[market.symbol(0)], 0, 1e-9);
        EXPECT_FALSE(market.exchange.orders[1].is_open) << "the stop";
    }
}

// Another program that trades on the account is enough for that.
TEST(KrakenAccounts, WaitWhereTheVenueIsAskedTooMuch) {
    Marketplace market(venues()[1]);
    LiveWallet wallet = market.open();
    ASSERT_TRUE(wallet.refresh_account());
    for (const bool is_interrupted : {false, true}) {
        for (int trade = 0; trade < 1'000; ++trade) {
            market.exchange.trade_as_user(market.symbol(0), trade % 2 ? -1 : 1);
            market.network.pass(80'000);
        }
        market.network.is_interrupted = is_interrupted;
        const std::int64_t started = market.exchange.now;
        EXPECT_EQ(wallet.refresh_account().has_value(), !is_interrupted);
        EXPECT_LT(market.exchange.now - started, is_interrupted ? 2'000 : 180'000);
    }
}

// Its venue answers twenty requests a minute at worst.
TEST(KrakenAccounts, LeaveThirtyCoinsWithinMinutes) {
    for (const bool is_run : {true, false}) {
        Marketplace market(venues()[1]);
        market.exchange.parts = 0;
        for (char letter = 'A'; letter <= 'Z'; ++letter)
            market.exchange.prices[Symbol(fill("Q{}CUSD", std::string(1, letter)))] = 100;
        LiveWallet wallet = market.open();
        if (is_run) wallet.begin_run({});
        wallet.advance(market.bars());
        for (const auto& [coin, price] : market.exchange.prices) {
            wallet.set_position({coin, 2});
            wallet.set_stop(coin, 90, Size::position_fraction(1.0));
        }
        market.network.pass(3'600'000);
        wallet.advance(market.bars());
        const std::int64_t started = market.exchange.now;
        EXPECT_EQ(wallet.flatten().size(), market.exchange.prices.size());
        EXPECT_LT(market.exchange.now - started, 240'000);
        for (const auto& [coin, units] : market.exchange.positions) EXPECT_NEAR(units, 0, 1e-9);
    }
}

TEST(KrakenAccounts, TellHowToGoOnWithANewKey) {
    Marketplace market(venues()[1]);
    LiveWallet wallet = market.open();
    ASSERT_TRUE(wallet.refresh_account());
    Json::Object state = *wallet.snapshot_state().object();
    state["owner"] = "key of yesterday";
    const Status restored = wallet.restore_state(state);
    ASSERT_FALSE(restored);
    EXPECT_TRUE(restored.error().text().ends_with("with a new API key, set the state's `owner` to \"\""));
    state["owner"] = "";
    EXPECT_TRUE(wallet.restore_state(state));
}

INSTANTIATE_TEST_SUITE_P(Venues, LiveWallets, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
