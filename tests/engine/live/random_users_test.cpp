// Weeks on an account whose user trades the same coins and moves his money, at venues that give wrong answers and drop
// instruments, with a new process each day. The strategy must earn what it earns on paper, and touch nothing of his.
#include "accounts.h"
#include "backtest/drive.h"
#include "dice.h"
#include "indicators/makers.h"
#include "indicators/series_of.h"
#include "strategies/multi_asset.h"
#include "strategies/rules.h"
#include "wallet/paper.h"

namespace torvex {
namespace {

// Runs one strategy twice over the same random bars: on a paper wallet that lives through all the
// days, and on a live wallet that is rebuilt from saved state for each day. A day first moves the
// prices and fills crossed orders, then lets the user trade, then drives paper, and last drives
// the live account against the equity that paper reached. After that, the positions and resting
// orders at the exchange must split cleanly between the run and the user. Each venue goes through
// this with several seeds.
constexpr std::size_t kDays = 40;

// One seed feeds the market, the day's dice and the scripts of the strategy, so a failing seed can
// be repeated by itself.
class SharedAccount {
public:
    SharedAccount(const Venue& venue, std::uint64_t seed) : market_(venue, seed), dice_(seed), seed_(seed) {
        Exchange& exchange = market_.exchange;
        // Equity is compared with paper to within 0.2%, and fees taken by the exchange would eat
        // into that margin.
        exchange.fee_rate = exchange.parts = 0;
        market_.network.pass(60'000);
        paper_.begin_run({});
        // The value kDays stands for no delisting, as the day counter stops one short of it.
        delisted_on_ = dice_.one_in(2) ? dice_.below(kDays) : kDays;
    }

    void live_through() {
        MultiAsset on_paper = strategy();
        for (std::size_t day = 0; day < kDays; ++day) {
            SCOPED_TRACE(day);
            if (day == delisted_on_) delist(market_.symbol(2));
            const Snapshot bar = next_bar();
            let_the_user_act();
            // Two sources over the same bar, one for each drive, so that paper and live see
            // identical prices.
            SnapshotSource bars({&bar, 1}), same_bars({&bar, 1});
            const double expected = drive(on_paper, bars, paper_).equity_curve.back();
            ASSERT_NO_FATAL_FAILURE(run(same_bars, expected));
        }
    }
    std::size_t trades() const {
        return static_cast<std::size_t>(
            std::ranges::count_if(market_.exchange.executions, [&](const Exchange::Execution& fill) {
                // Only orders of the run carry a client id; trades of the user are left out here.
                return !market_.exchange.orders[fill.order].client_id.empty();
            }));
    }

private:
    MultiAsset strategy() const {
        // Fresh dice from the same seed on every call, not dice_: each day's new strategy must get
        // the same scripts and stops as the one whose state it loads, and as the one on paper.
        Dice dice(seed_);
        std::map<Symbol, std::array<std::string, 2>> scripts;
        std::map<Symbol, double> stops;
        for (const char* symbol : market_.venue.symbols) {
            stops[Symbol(symbol)] = dice.real(0.9, 0.97);
            for (std::size_t day = 0; day < kDays; ++day) {
                // One character for each day and symbol, first for entering and then for leaving.
                scripts[Symbol(symbol)][0] += dice.chance(0.3) ? '1' : '0';
                scripts[Symbol(symbol)][1] += dice.chance(0.1) ? '1' : '0';
            }
        }
        return MultiAsset(Joint(Book(100'000)), [=](const Scope& scope) {
            TradeRules rules;
            rules.longs().enter = signal(scripts.at(scope.symbol)[0]);
            rules.longs().exit = signal(scripts.at(scope.symbol)[1]);
            rules.longs().stop =
                over(make::mul(), close_of(scope.symbol), constant_source(stops.at(scope.symbol)));
            rules.sizing = constant_source(0.25);
            return rules;
        });
    }

    void delist(const Symbol& symbol) {
        market_.exchange.delist(symbol);
        // Whatever is left at the exchange now counts as the user's, so check() passes only if the
        // wallet no longer claims any of it.
        market_.exchange.users[symbol] = market_.exchange.positions[symbol];
    }

    // The market passes through each stop on its way, or jumps over them all before the bar opens.
    Snapshot next_bar() {
        Exchange& exchange = market_.exchange;
        // On paper, what was ordered on the last bar trades after the jump.
        const bool has_traded = std::ranges::any_of(held_, [&](const auto& held) {
            return std::fabs(held.second - paper_.position(held.first).units) > 0.1;
        });
        Snapshot bar;
        for (auto& [symbol, price] : exchange.prices) {
            if (!has_traded && dice_.one_in(5)) {
                price = std::clamp(price * dice_.real(0.8, 1.25), 50.0, 200.0);
                // The price is a reference into the exchange, so orders trade at the level after
                // the jump, and the candle is flat there.
                exchange.trade_on();
                bar.push(symbol, {}, {Candle{price, price, price, price, 1}, {}, {}});
                continue;
            }
            const double open = price, close = std::clamp(open * dice_.real(0.95, 1.053), 50.0, 200.0);
            for (std::size_t i = 0; i < exchange.orders.size(); ++i) {
                const double level = exchange.orders[i].price;
                if (!exchange.orders[i].is_open || exchange.orders[i].symbol != symbol) continue;
                // The product is positive when the level lies outside the way from open to close.
                // From 100 to 96, a level of 97 gives -3 * 1 and is reached, while 95 gives -5 *
                // -1 and is skipped.
                if ((level - open) * (level - close) > 0) continue;
                // The market stands exactly at the level while it trades, so a crossed stop is not
                // filled at the close instead.
                price = level;
                exchange.trade_on();
            }
            price = close;
            bar.push(symbol, {},
                     {Candle{open, std::max(open, close), std::min(open, close), close, 1}, {}, {}});
        }
        // A whole day in milliseconds, which also puts yesterday's fills outside the last hour
        // that check() looks at.
        market_.network.pass(86'400'000);
        return bar;
    }

    // He draws what his coins bring, and brings what they cost.
    void let_the_user_act() {
        Exchange& exchange = market_.exchange;
        for (const auto& [symbol, price] : exchange.prices) {
            if (!dice_.one_in(4)) continue;
            // From selling about all he has to buying 100: with 30 units, the draw lies between
            // -30 and 100.
            const double units = std::round(dice_.real(-exchange.users[symbol], 100));
            const double cost = market_.venue.is_spot ? units * price : 0;
            // On spot, the money for a purchase arrives before the trade, and the proceeds of a
            // sale leave after it. Buying 10 at 100 brings 1000 first; for a sale the cost is
            // negative, so adding it withdraws.
            if (units > 0) exchange.cash += cost;
            exchange.trade_as_user(symbol, units);
            if (units < 0) exchange.cash += cost;
        }
    }

    void run(BarSource& bars, double expected) {
        MultiAsset strategy = this->strategy();
        LiveWallet account = market_.open();
        // Empty on the first day only; later both states are restored before begin_run(), which is
        // told the positions that the loaded strategy owns.
        if (saved_) {
            ASSERT_TRUE(strategy.load_state(saved_->first));
            ASSERT_TRUE(account.restore_state(saved_->second));
        }
        if (saved_ && dice_.one_in(4)) market_.network.blind_until = market_.exchange.now + 500;
        account.begin_run(strategy.owned_positions());
        const double earned = drive(strategy, bars, account).equity_curve.back();
        // The account's state goes through text and back, as it would between two processes, so
        // anything that writing loses is missing the next day.
        saved_.emplace(strategy.save_state(), *parse_json(account.snapshot_state().write()));
        // A ratio, so the margin grows with the equity: at 100'000 it is 200 either way.
        ASSERT_NEAR(earned / expected, 1, 0.002) << joined(account.errors(), "\n");
        check(account);
    }

    void check(const LiveWallet& account) {
        Exchange& exchange = market_.exchange;
        for (const auto& [symbol, price] : exchange.prices) {
            const double held = account.position(symbol).units;
            double resting = 0;
            for (const Exchange::Order& order : exchange.orders) {
                if (order.is_open && order.symbol == symbol) resting += order.units;
            }
            // What the exchange holds beyond the wallet's claim must be the user's: with 130 there
            // and 100 held by the run, he must own 30.
            ASSERT_NEAR(exchange.positions[symbol] - held, exchange.users[symbol], 0.02) << symbol.str();
            // Set before the loop can skip the symbol, as next_bar() compares it with paper on the
            // following day.
            held_[symbol] = held;
            const auto is_entry = [&](const Exchange::Execution& fill) {
                return fill.symbol == symbol && fill.side == Side::buy &&
                       fill.time > exchange.now - 3'600'000 && !exchange.orders[fill.order].client_id.empty();
            };
            if (std::ranges::any_of(exchange.executions, is_entry))
                continue;  // it has its stop from the next day on
            // Open orders must cover the position in full, and none may rest once nothing is held.
            ASSERT_NEAR(resting, held, 0.02) << symbol.str();
        }
    }

    Marketplace market_;
    Dice dice_;
    std::uint64_t seed_;
    std::size_t delisted_on_;
    PaperWallet paper_{100'000};
    std::map<Symbol, double> held_;               // by the run, on the last day
    std::optional<std::pair<Json, Json>> saved_;  // of the strategy, and of the account
};

class RandomUsers : public testing::TestWithParam<Venue> {};

TEST_P(RandomUsers, ChangeNothingForARun) {
    std::size_t trades = 0;
    for (std::uint64_t seed = 0; seed < 12; ++seed) {
        SCOPED_TRACE(seed);
        SharedAccount account(GetParam(), seed);
        ASSERT_NO_FATAL_FAILURE(account.live_through());
        trades += account.trades();
    }
    // Without trades, live and paper would agree trivially, so the seeds together must produce
    // enough fills of the run.
    EXPECT_GT(trades, 200);
}

INSTANTIATE_TEST_SUITE_P(Venues, RandomUsers, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
