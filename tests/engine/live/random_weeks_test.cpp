// Weeks of portfolios on real accounts, with a new process each day that goes on from what the last one saved. Where
// nothing goes wrong they trade as on paper. Where anything can, nothing is bought twice, forgotten or left unguarded.
#include "accounts.h"
#include "backtest/drive.h"
#include "dice.h"
#include "indicators/makers.h"
#include "indicators/series_of.h"
#include "portfolio/portfolio.h"
#include "strategies/rules.h"
#include "strategies/scope.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

constexpr std::size_t kDays = 40;

struct SavedDay {
    Json strategy, account;
};

class Weeks {
public:
    Weeks(const Venue& venue, std::uint64_t seed, double faults)
        : market_(venue, seed), dice_(seed), seed_(seed), faults_(faults) {
        market_.exchange.fee_rate = 0;
        market_.exchange.trade_as_user(market_.symbol(0), 3);
        market_.network.pass(60'000);
        paper_.begin_run({});
    }

    void live_through(std::size_t days) {
        Portfolio on_paper = strategy();
        for (std::size_t day = 0; day < days; ++day) {
            SCOPED_TRACE(day);
            const Snapshot bar = next_bar();
            if (faults_ == 0) {
                SnapshotSource bars({&bar, 1});
                note(drive(on_paper, bars, paper_), day, told_on_paper_);
            }
            const bool is_quiet = faults_ == 0 || day % 4 == 0;  // the first has nothing to go on from
            for (bool is_done = false; !is_done;) {
                market_.exchange.parts = is_quiet ? 0 : 0.3;
                if (is_quiet) market_.exchange.settle();
                market_.network.faults = is_quiet ? 0 : faults_;
                market_.network.kills = is_quiet ? 0 : 0.02;
                is_done = run(bar, day, is_quiet);
            }
            if (testing::Test::HasFatalFailure()) return;
        }
        if (faults_ > 0) return;
        for (std::vector<Trade>* trades : {&told_, &told_on_paper_}) {
            std::erase_if(*trades,
                          [&](const Trade& trade) { return trade.day + 1 == days; });  // paper tells no more
            std::ranges::stable_sort(*trades, {},
                                     [](const Trade& trade) { return std::pair(trade.day, trade.child); });
        }
        for (std::size_t i = 0; i < std::min(told_.size(), told_on_paper_.size()); ++i) {
            const Trade &live = told_[i], &paper = told_on_paper_[i];
            SCOPED_TRACE(fill("trade {} of child {} on day {}", i, paper.child, paper.day));
            ASSERT_EQ(std::pair(live.day, live.child), std::pair(paper.day, paper.child));
            ASSERT_NEAR(live.units / paper.units, 1, 0.02);
            ASSERT_NEAR(live.price, paper.price, 0.006);  // half a tick
        }
        ASSERT_EQ(told_.size(), told_on_paper_.size());
    }
    std::size_t killed() const { return killed_; }
    std::size_t stopped() const {
        return static_cast<std::size_t>(std::ranges::count_if(
            market_.exchange.orders, [](const auto& order) { return order.is_triggered && !order.is_open; }));
    }

private:
    // Two children on one coin, two on another, all with stops that follow the price.
    Portfolio strategy() const {
        Dice dice(seed_);
        Children children;
        for (const std::size_t coin : {0, 0, 1, 1}) {
            const Scope scope{market_.symbol(coin), Joint(Book(25'000))};
            const auto script = [&](double probability) {
                std::string bars;
                for (std::size_t day = 0; day < kDays; ++day) bars += dice.chance(probability) ? '1' : '0';
                return signal(bars);
            };
            const auto times = [](Source left, double right) {
                return over(make::mul(), std::move(left), constant_source(right));
            };
            SingleAssetRules rules;
            const bool is_short = !market_.venue.is_spot && coin == 1 && dice.chance(0.5);
            SideRules& side = is_short ? rules.shorts() : rules.longs();
            side.enter = script(0.3);
            side.exit = script(0.1);
            const double way = is_short ? -1 : 1;
            side.stop = times(close_of(scope.symbol), 1 - way * dice.real(0.02, 0.05));
            // On spot venues both can't hold the same coins, and the target is only watched.
            if (!market_.venue.is_spot && dice.chance(0.5))
                side.target = times(close_of(scope.symbol), 1 + way * dice.real(0.03, 0.05));
            rules.sizing = constant_source(dice.real(0.1, 0.3));
            children.emplace_back(
                fill("{}", children.size()),
                std::make_unique<SingleAsset>(scope.symbol, std::move(rules), scope.book, scope.position));
        }
        return Portfolio(Joint(Book(100'000)), std::move(children), {});
    }

    // The market passes through each level on its way.
    Snapshot next_bar() {
        Exchange& exchange = market_.exchange;
        Snapshot bar;
        for (auto& [symbol, price] : exchange.prices) {
            const double open = price;
            double close = std::clamp(open * dice_.real(0.95, 1.053), 50.0, 200.0);
            // Venues round levels to ticks, and the market passes both or none.
            const auto is_near = [&](const Exchange::Order& order) {
                return order.is_open && order.symbol == symbol && std::fabs(order.price - close) < 0.01;
            };
            while (std::ranges::any_of(exchange.orders, is_near)) close += 0.01;
            std::vector<double> levels{close};
            for (const Exchange::Order& order : exchange.orders) {
                if (!order.is_open || order.symbol != symbol) continue;
                for (const double level : {order.price, order.take_profit.value_or(0)}) {
                    if ((level - open) * (level - close) < 0) levels.push_back(level);
                }
            }
            std::ranges::sort(levels, {}, [&](double level) { return std::fabs(level - open); });
            for (const double level : levels) {
                price = level;
                exchange.trade_on();
            }
            const Candle candle{open, std::max(open, close), std::min(open, close), close, 1};
            bar.push(symbol, {}, {candle, {}, {}});
        }
        market_.network.pass(86'400'000);
        return bar;
    }

    // One process. Tells whether it has come to its end.
    bool run(const Snapshot& bar, std::size_t day, bool is_quiet) {
        Portfolio strategy = this->strategy();
        LiveWallet account = market_.open();
        try {
            if (saved_) {
                EXPECT_TRUE(strategy.load_state(saved_->strategy));
                EXPECT_TRUE(account.restore_state(saved_->account));
            }
            account.begin_run(strategy.owned_positions());
            SnapshotSource bars({&bar, 1});
            const RunReport report = drive(strategy, bars, account);
            saved_ = {*parse_json(strategy.save_state().write()),
                      *parse_json(account.snapshot_state().write())};
            note(report, day, told_);
        } catch (const Killed&) {
            ++killed_;
            return false;
        }
        if (is_quiet) check(account);
        account.end_run();
        return true;
    }

    struct Trade {
        std::size_t day, child;
        double units, price;
    };
    void note(const RunReport& report, std::size_t day, std::vector<Trade>& told) const {
        for (const auto& [child, bar, order, crossed] : report.attribution->fills) {
            if (order.units < 1) continue;  // what a sibling can't sell
            // What is ordered on one bar is told by the next on paper.
            const bool is_next = &told == &told_on_paper_ && order.kind == OrderKind::market;
            told.push_back({day - is_next, child, order.signed_units(), order.price});
        }
    }

    void check(const LiveWallet& account) {
        const Json& clearing = saved_->strategy["inner"];
        std::vector<Ledger> ledgers;
        std::vector<SymbolTable<ExitLevels>> levels;
        Ledger unclaimed;
        ASSERT_TRUE(load(clearing["ledgers"], ledgers) && load(clearing["protective"], levels) &&
                    load(clearing["unclaimed"], unclaimed));
        for (const auto& [symbol, price] : market_.exchange.prices) {
            double held = unclaimed.position(symbol), guarded = 0, resting = 0;
            for (std::size_t row = 0; row < ledgers.size(); ++row) {
                const double own = ledgers[row].position(symbol);
                held += own;
                if (levels[row].find(symbol)) guarded += std::fabs(own);
            }
            for (const Exchange::Order& order : market_.exchange.orders) {
                const bool is_leg = order.kind == OrderKind::stop || order.kind == OrderKind::take_profit;
                if (order.is_open && is_leg && order.symbol == symbol)
                    resting += order.units - order.traded.units;
            }
            const double owned = market_.exchange.owned_by_clients(symbol);
            ASSERT_NEAR(held, account.position(symbol).units, 1e-6) << symbol.str();
            ASSERT_NEAR(held, owned, 0.05) << symbol.str();
            ASSERT_NEAR(resting, guarded, 0.1) << symbol.str();
            ASSERT_NEAR(market_.exchange.positions[symbol] - owned, market_.exchange.users[symbol], 1e-6);
        }
    }

    Marketplace market_;
    Dice dice_;
    std::uint64_t seed_;
    double faults_;
    PaperWallet paper_{100'000};
    std::optional<SavedDay> saved_;
    std::vector<Trade> told_, told_on_paper_;
    std::size_t killed_ = 0;
};

class RandomWeeks : public testing::TestWithParam<Venue> {};

TEST_P(RandomWeeks, GoAsOnPaper) {
    std::size_t stopped = 0;
    for (std::uint64_t seed = 0; seed < 12; ++seed) {
        SCOPED_TRACE(seed);
        Weeks weeks(GetParam(), seed, 0);
        ASSERT_NO_FATAL_FAILURE(weeks.live_through(kDays));
        stopped += weeks.stopped();
    }
    EXPECT_GT(stopped, 50);
}

TEST_P(RandomWeeks, LeaveNothingForgottenOrUnguarded) {
    std::size_t killed = 0;
    for (std::uint64_t seed = 0; seed < 11; ++seed) {
        SCOPED_TRACE(seed);
        Weeks weeks(GetParam(), seed, 0.1);
        ASSERT_NO_FATAL_FAILURE(weeks.live_through(kDays));
        killed += weeks.killed();
    }
    EXPECT_GT(killed, 20);
}

INSTANTIATE_TEST_SUITE_P(Venues, RandomWeeks, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
