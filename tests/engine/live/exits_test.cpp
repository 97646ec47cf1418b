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
};

// Traders of one coin, of which the user holds some as well. One of them trades alone, several are a portfolio.
class Days {
public:
    Days(const Venue& venue, std::vector<Trader> traders) : market_(venue), traders_(std::move(traders)) {
        exchange.parts = exchange.fee_rate = 0;
        exchange.trade_as_user(coin, kUsers);
        market_.network.pass(60'000);
    }

    // Gives how many orders were refused.
    std::size_t live(const DriveOptions& options = {}) {
        const std::unique_ptr<Strategy> strategy = build();
        LiveWallet account = market_.open();
        if (!saved_.is_null()) {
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
        saved_ = *parse_json(Json(now).write());
        return report.rejections.size();
    }

    double owned() {
        EXPECT_GE(exchange.positions[coin], kUsers - 1e-9);
        return std::round(exchange.positions[coin] - kUsers);  // the venues trade in lots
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
    static constexpr double kUsers = 1;

    std::unique_ptr<Strategy> build() const {
        Children children;
        const double capital = 100'000 / static_cast<double>(traders_.size());
        for (const auto& [enters, exits, stop, units] : traders_) {
            SingleAssetRules rules;
            rules.longs().enter = signal(enters);
            rules.longs().exit = signal(exits);
            rules.longs().stop = constant_source(stop);
            rules.sizing = constant_source(100 * units / capital);
            children.emplace_back(fill("{}", children.size()),
                                  std::make_unique<SingleAsset>(coin, rules, Joint(Book(capital))));
        }
        if (children.size() == 1) return std::move(children.front().strategy);
        return std::make_unique<Portfolio>(Joint(Book(100'000)), std::move(children), Portfolio::Setup());
    }

    Marketplace market_;
    std::vector<Trader> traders_;
    Json saved_;

public:
    Exchange& exchange = market_.exchange;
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

INSTANTIATE_TEST_SUITE_P(Venues, Exits, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
