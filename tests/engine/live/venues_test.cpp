// What venues do beside what they document: they refuse good keys, know each key in one region alone, want a consent with
// each order, and tell lists that never end.
#include <regex>
#include <set>

#include "accounts.h"
#include "live/venue/kraken.h"
#include "live/venue/okx.h"

namespace torvex {
namespace {

const Venue &kOkx = venues()[0], &kKraken = venues()[1], &kCoinbase = venues()[2];

// Coinbase refuses so many good tokens before each request that it answers.
struct DoubtfulVenue {
    int doubts;
    int left = doubts, refused = 0;
    std::set<std::string> ordered{};  // the client ids in what was refused
    Venue venue{kCoinbase.name, kCoinbase.is_spot, kCoinbase.symbols,
                [this](Exchange& exchange, const http::Request& request) { return answer(exchange, request); },
                kCoinbase.connect};
    Marketplace market{venue};

    http::Response answer(Exchange& exchange, const http::Request& request) {
        exchange.tokens = 4;  // and so it doubts no more by itself
        if (request.headers.empty()) return kCoinbase.server(exchange, request);
        if (left-- > 0) {
            ++refused;
            const Json body = request.body.empty() ? Json() : *parse_json(request.body);
            if (const std::string* id = body["client_order_id"].text()) ordered.insert(*id);
            return {.status = 401, .body = "Unauthorized"};
        }
        left = doubts;
        return kCoinbase.server(exchange, request);
    }
};

TEST(CoinbaseAccounts, TryAGoodKeyAgainForEachRequest) {
    DoubtfulVenue doubtful{5};
    Marketplace& market = doubtful.market;
    const Symbol coin = market.symbol(0);
    LiveWallet wallet = market.open();
    wallet.advance(market.bars());
    market.exchange.parts = 0;
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    EXPECT_EQ(doubtful.ordered.size(), 1) << "one order, however often it is sent";
    EXPECT_TRUE(wallet.set_stop(coin, 90, Size::position_fraction(1.0)));
    EXPECT_TRUE(wallet.cancel_protective(coin));
    EXPECT_EQ(market.exchange.orders.size(), 2);
    EXPECT_FALSE(market.exchange.orders.back().is_open);
    EXPECT_TRUE(wallet.errors().empty());
}

TEST(CoinbaseAccounts, TakeAKeyForWrongAfterTenRefusals) {
    DoubtfulVenue doubtful{1'000};
    LiveWallet wallet = doubtful.market.open();
    EXPECT_EQ(
        wallet.refresh_account().error().text,
        "http 401: Unauthorized — it has refused the key each time: is the key whole, and still allowed to trade?");
    EXPECT_EQ(doubtful.refused, 10);

    doubtful.market.network.is_interrupted = true;
    const std::int64_t before = doubtful.market.exchange.now;
    EXPECT_FALSE(wallet.refresh_account());
    EXPECT_LT(doubtful.market.exchange.now, before + 1'000) << "nobody waits for that who is to end";
}

// The answer to an order was lost, and a busy venue does not list it yet. But it says that it has it.
TEST(CoinbaseAccounts, BuyOnceWhatTheVenueOnlySaysToHave) {
    Venue busy = kCoinbase;
    std::int64_t listed_from = 0;
    busy.server = [&](Exchange& exchange, const http::Request& request) {
        if (request.address.ends_with("/historical/batch") && exchange.now < listed_from)
            return http::Response{.status = 200, .body = R"({"orders": [], "has_next": false})"};
        exchange.tokens = 5;  // with which it names no order a second time
        const bool is_first = request.address.ends_with("/orders") && exchange.orders.empty();
        const http::Response response = kCoinbase.server(exchange, request);
        return is_first ? http::Response{.status = 502} : response;
    };
    Marketplace market(busy);
    market.exchange.parts = 0;
    const Symbol coin = market.symbol(0);
    LiveWallet wallet = market.open();
    wallet.begin_run({});
    wallet.advance(market.bars());
    listed_from = market.exchange.now + 60'000;
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    for (int look = 0; look < 3; ++look) {
        market.network.pass(60'000);
        wallet.advance(market.bars());
    }
    EXPECT_NEAR(wallet.position(coin).units, 2, 1e-9);
    EXPECT_NEAR(market.exchange.positions[coin], 2, 1e-9);
}

TEST(KrakenAccounts, NameTheConsentThatAnOrderLacks) {
    Marketplace market(kKraken);
    const auto open = [&](bool agrees) {
        KrakenAccess access = *KrakenAccess::read("key\n", "c2VjcmV0\n");
        access.agrees_to_trading = agrees;
        return LiveWallet(std::make_unique<KrakenBackend>(access, "USD", market.network.outside()));
    };
    LiveWallet silent = open(false), agreed = open(true);
    for (LiveWallet* wallet : {&silent, &agreed}) wallet->advance(market.bars());
    EXPECT_FALSE(silent.set_position({market.symbol(0), 1}));
    EXPECT_TRUE(silent.errors().back().contains("required — ")) << silent.errors().back();
    EXPECT_TRUE(silent.errors().back().contains("`trading_agreement=\"agree\"`"));
    EXPECT_TRUE(agreed.set_position({market.symbol(0), 1}));
}

// The table of pairs tells by which name a balance goes.
TEST(KrakenAccounts, KeepWhatTheyHoldOfAPairThatCannotBeRead) {
    for (const int unreadable : {1, 3}) {
        SCOPED_TRACE(unreadable);
        Venue broken = kKraken;
        int left = 0;  // of the answers that lack something
        broken.server = [&](Exchange& exchange, const http::Request& request) {
            http::Response response = kKraken.server(exchange, request);
            if (request.address.ends_with("AssetPairs") && left-- > 0) {
                const std::string decimals = R"("pair_decimals":2)";
                response.body.replace(response.body.find(decimals), decimals.size(), R"("pair_decimals":null)");
            }
            return response;
        };
        Marketplace market(broken);
        market.exchange.parts = 0;
        const Symbol first = market.exchange.prices.begin()->first;
        LiveWallet wallet = market.open();
        wallet.begin_run({});
        wallet.advance(market.bars());
        EXPECT_TRUE(wallet.set_position({first, 2}));
        wallet.poll_fills();

        left = unreadable;
        LiveWallet next = market.open();
        EXPECT_TRUE(next.restore_state(wallet.snapshot_state()));
        next.begin_run(std::vector<Units>{{first, 2}});
        EXPECT_TRUE(next.advance(market.bars()).empty());
        EXPECT_NEAR(next.position(first).units, 2, 1e-9);
    }
}

TEST(OkxAccounts, AreAskedForAtTheHostOfTheirRegion) {
    Venue regional = kOkx;
    regional.server = [](Exchange& exchange, const http::Request& request) {
        if (request.headers.empty() || request.address.starts_with("https://eea.okx.com/"))
            return kOkx.server(exchange, request);
        return http::Response{.status = 401, .body = R"({"msg": "API key doesn't exist", "code": "50119"})"};
    };
    Marketplace market(regional);
    const auto open = [&](std::optional<std::string> host) {
        return LiveWallet(std::make_unique<OkxBackend>(
            *OkxAccess::read("key", "secret", "phrase", std::move(host)), market.network.outside()));
    };
    EXPECT_TRUE(open("eea.okx.com").refresh_account());
    const auto elsewhere = open({}).refresh_account();
    ASSERT_FALSE(elsewhere);
    EXPECT_TRUE(elsewhere.error().text.contains("\"eea.okx.com\"")) << elsewhere.error().text;

    for (const char* host :
         {"", "eea", "https://eea.okx.com", "eea.okx.com/", "eea.okx.com:80", "me@eea.okx.com", "eea..okx.com",
          "eea.okx.com ", "eea.-okx.com", "eea.okx.com\n", "eea.okx.com#"})
        EXPECT_FALSE(OkxAccess::read("key", "secret", "phrase", host)) << host;
}

TEST(OkxAccounts, AreRefusedInAModeThatHasNoSwaps) {
    Venue spot = kOkx;
    spot.server = [](Exchange& exchange, const http::Request& request) {
        http::Response response = kOkx.server(exchange, request);
        const std::size_t level = response.body.find(R"("acctLv":"2")");
        if (level != std::string::npos) response.body.replace(level, 12, R"("acctLv":"1")");
        return response;
    };
    Marketplace market(spot);
    const auto read = market.open().refresh_account();
    ASSERT_FALSE(read);
    EXPECT_TRUE(read.error().text.contains("spot mode")) << read.error().text;
}

// Read as "none", it would make a take-profit of a stop, which nobody knows again then.
TEST(OkxAccounts, TakeANullForNoAnswer) {
    Venue forgetful = kOkx;
    std::string lost;
    forgetful.server = [&](Exchange& exchange, const http::Request& request) {
        http::Response response = kOkx.server(exchange, request);
        const std::regex told(fill("\"{}\":\"[^\"]*\"", lost));
        response.body = std::regex_replace(response.body, told, fill("\"{}\":null", lost));
        return response;
    };
    Marketplace market(forgetful);
    LiveWallet wallet = market.open();
    wallet.advance(market.bars());
    wallet.set_position({market.symbol(0), 2});
    wallet.set_stop(market.symbol(0), 90, Size::position_fraction(1.0));
    const auto find = [&] { return kOkx.connect(market.network.outside())->find_orders("torvex", 0); };
    EXPECT_EQ(find()->size(), 2);
    for (const char* key : {"ctType", "maxMktSz", "ordType", "px", "slTriggerPx", "tpTriggerPx"}) {
        lost = key;
        const auto found = find();
        EXPECT_TRUE(!found && found.error().sense == LiveError::Sense::unclear) << key;
    }
}

class EachVenue : public testing::TestWithParam<Venue> {};

// They lead back to their first page.
TEST_P(EachVenue, IsAskedForNoListForEver) {
    Venue endless = GetParam();
    endless.server = [&](Exchange& exchange, http::Request request) {
        std::erase_if(request.query,
                      [](const auto& entry) { return entry.first == "after" || entry.first == "cursor"; });
        if (const std::size_t offset = request.body.find("&ofs="); offset != std::string::npos)
            request.body.replace(offset, 5, "&was=");
        return GetParam().server(exchange, request);
    };
    Marketplace market(endless);
    for (int i = 0; i < 120; ++i) market.exchange.trade_as_user(market.symbol(0), 0.01);
    (void)market.open().look_at(market.symbol(0));
    (void)market.open().refresh_account();
    EXPECT_LT(market.network.requests, 100);
}

// Its user may have taken all away, or not.
TEST_P(EachVenue, TakesNothingAwayByADayOfEmptyAnswers) {
    Venue forgetful = GetParam();
    bool is_empty = false;
    forgetful.server = [&](Exchange& exchange, const http::Request& request) {
        const bool asks = std::ranges::any_of(
            std::array{"account/balance", "account/positions", "BalanceEx", "brokerage/accounts"},
            [&](const char* path) { return request.address.contains(path); });
        if (!is_empty || !asks) return GetParam().server(exchange, request);
        return http::Response{
            .status = 200,
            .body =
                R"({"code": "0", "data": [], "error": [], "result": {}, "accounts": [], "has_next": false})"};
    };
    Marketplace market(forgetful);
    market.exchange.parts = 0;
    const Symbol coin = market.symbol(0);
    LiveWallet wallet = market.open();
    wallet.begin_run({});
    wallet.advance(market.bars());
    EXPECT_TRUE(wallet.set_position({coin, 2}));
    wallet.poll_fills();
    for (const bool empty : {true, true, false}) {
        is_empty = empty;
        market.network.pass(12 * 3'600'000);
        EXPECT_TRUE(wallet.advance(market.bars()).empty());
        EXPECT_NEAR(wallet.position(coin).units, 2, 1e-9);
    }
}

TEST_P(EachVenue, IsLookedAtWithoutAnOrder) {
    Marketplace market(GetParam());
    market.exchange.trade_as_user(market.symbol(0), 3);
    market.network.clock_error = 2'500;
    const std::string seen = joined(market.open().look_at(market.symbol(0)), "\n");
    EXPECT_TRUE(seen.starts_with("the account: 99")) << seen;
    for (const char* part : {"free, 3 ", " at prices in steps of 0.01\n", "its price: 100 USD",
                             "last hour: 0 that", "fills of the last hour: 1", "s ahead of the venue's"})
        EXPECT_TRUE(seen.contains(part)) << part << " in\n" << seen;
    EXPECT_EQ(seen.contains("transfers of the last hour: 0"), !GetParam().is_spot) << seen;
    EXPECT_EQ(market.exchange.orders.size(), 1);
}

INSTANTIATE_TEST_SUITE_P(Venues, EachVenue, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
