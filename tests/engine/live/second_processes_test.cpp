// A job was started twice: two processes trade for one run, side by side. Both go on living, or one is another each day.
#include "backtest/drive.h"
#include "dice.h"
#include "indicators/makers.h"
#include "indicators/series_of.h"
#include "side_by_side.h"
#include "strategies/rules.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

constexpr std::size_t kDays = 30;

class TwoProcesses {
public:
    TwoProcesses(const Venue& venue, std::uint64_t seed, bool is_new_each_day)
        : market_(venue, seed), dice_(seed), is_new_each_day_(is_new_each_day) {
        exchange_.parts = exchange_.fee_rate = 0;
        exchange_.trade_as_user(coin_, kUsers);
        market_.network.pass(60'000);
        for (std::size_t day = 0; day < kDays; ++day) {
            enters_ += dice_.chance(0.3) ? '1' : '0';
            exits_ += enters_.back() == '0' && dice_.chance(0.15) ? '1' : '0';
        }
        Process before = start();
        before.live(next_bar());
        saved_ = before.save();
        for (int each = 0; each < 2; ++each) both_.push_back(start());
    }

    void live_through() {
        Process &one = both_[0], &other = both_[1];
        for (std::size_t day = 1; day < kDays; ++day) {
            SCOPED_TRACE(day);
            const Snapshot bar = next_bar();
            if (is_new_each_day_) other = start();
            const std::size_t delay = dice_.below(dice_.chance(0.5) ? 100 : 60'000);
            const bool is_late = dice_.chance(0.5);
            const auto live = [&](Process& process, bool waits) {
                if (waits) processes_.sleep(delay);
                process.live(bar);
            };
            processes_.run([&] { live(one, !is_late); }, [&] { live(other, is_late); });
            if (is_new_each_day_) saved_ = other.save();
            ASSERT_NO_FATAL_FAILURE(check(day));
        }
    }

private:
    static constexpr double kUsers = 3;

    struct Process {
        std::unique_ptr<Strategy> strategy;
        std::unique_ptr<LiveWallet> account;

        void live(const Snapshot& bar) {
            SnapshotSource bars({&bar, 1});
            drive(*strategy, bars, *account);
        }
        Json save() const {
            const Json::Object now{{"strategy", strategy->save_state()},
                                   {"account", account->snapshot_state()}};
            return *parse_json(Json(now).write());
        }
    };

    Process start() {
        SingleAssetRules rules;
        rules.longs().enter = signal(enters_);
        rules.longs().exit = signal(exits_);
        rules.longs().stop = over(make::mul(), close_of(coin_), constant_source(0.96));
        rules.sizing = constant_source(0.2);
        Process process{std::make_unique<SingleAsset>(coin_, std::move(rules), Joint(Book(100'000))),
                        std::make_unique<LiveWallet>(processes_.open())};
        if (!saved_.is_null()) {
            EXPECT_TRUE(process.strategy->load_state(saved_["strategy"]));
            EXPECT_TRUE(process.account->restore_state(saved_["account"]));
        }
        process.account->begin_run(process.strategy->owned_positions());
        return process;
    }

    Snapshot next_bar() {
        const double open = exchange_.prices[coin_], close = open * dice_.real(0.97, 1.031);
        exchange_.prices[coin_] = close;
        exchange_.trade_on();
        market_.network.pass(86'400'000);
        return quotes({{coin_, {open, std::max(open, close), std::min(open, close), close, 1}}});
    }

    // On the day on which they meet both may have ordered, or placed a stop. By the next but one all is as if there were one.
    void check(std::size_t day) {
        const double owned = exchange_.owned_by_clients(coin_);
        double resting = 0;
        int sent = 0;
        for (const Exchange::Order& order : exchange_.orders) {
            if (order.is_open) resting += order.units - order.traded.units;
            sent += !order.client_id.empty() && order.price == 0 && order.time > exchange_.now - 80'000'000;
        }
        ASSERT_NEAR(exchange_.positions[coin_] - owned, kUsers, 1e-6);
        if (sent > 1 || resting > owned + 0.5) {
            met_ = day;
            ASSERT_LE(++meetings_, is_new_each_day_ ? 3 : 1);
        }
        if (day < met_ + 2) return;
        const double wanted = owned > 1 ? 20'000 / exchange_.prices[coin_] : 0;
        ASSERT_NEAR(owned, wanted, 0.35 * wanted + 0.5);  // at the price of the entry
        ASSERT_NEAR(resting, owned, 0.5);
        for (const Process& process : both_) ASSERT_NEAR(process.account->position(coin_).units, owned, 0.5);
    }

    Marketplace market_;
    Exchange& exchange_ = market_.exchange;
    SideBySide processes_{market_};
    const Symbol coin_ = market_.symbol(0);
    Dice dice_;
    std::string enters_, exits_;
    Json saved_;
    std::vector<Process> both_;
    bool is_new_each_day_;
    std::size_t met_ = 0;
    int meetings_ = 0;
};

class SecondProcesses : public testing::TestWithParam<Venue> {};

TEST_P(SecondProcesses, EndWithOnePosition) {
    for (std::uint64_t seed = 0; seed < 20; ++seed) {
        SCOPED_TRACE(seed);
        TwoProcesses both(GetParam(), seed, seed % 2 == 0);
        ASSERT_NO_FATAL_FAILURE(both.live_through());
    }
}

// After an exception, say, it goes on from a state that it has saved before its last orders.
TEST_P(SecondProcesses, AreNotSeenWhereThereIsOne) {
    Marketplace market(GetParam());
    market.exchange.parts = 0;
    const Symbol coin = market.symbol(0);
    LiveWallet wallet = market.open();
    const auto live = [&] {
        market.network.pass(3'600'000);
        const std::int64_t before = market.exchange.now;
        wallet.advance(market.bars());
        return market.exchange.now - before;
    };
    wallet.begin_run({});
    live();
    const Json state = wallet.snapshot_state();
    (void)wallet.set_position({coin, 2});
    live();
    wallet.end_run();
    ASSERT_TRUE(wallet.restore_state(state));
    wallet.begin_run({});
    live();
    EXPECT_NEAR(wallet.position(coin).units, 2, 0.01);
    EXPECT_LT(live(), 5'000);
}

INSTANTIATE_TEST_SUITE_P(Venues, SecondProcesses, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
