// Many days on which anything can go wrong: requests and answers are lost, delayed and broken, orders fill
// in parts between any two requests, and the process is killed at any of them. The next one goes on from the last
// state that was saved.
#include <set>

#include "accounts.h"

namespace torvex {
namespace {

// What a strategy believes to own, by the fills that it was told.
using Belief = std::map<Symbol, double>;

struct Saved {
    Json account;
    Belief belief;
};

class Days {
public:
    Days(const Venue& venue, std::uint64_t seed) : market_(venue, seed) {
        // The user holds something of the first symbol, and trades the last one meanwhile.
        market_.exchange.trade_as_user(market_.symbol(0), 3);
        market_.exchange.trade_as_user(market_.symbol(2), 5);
        market_.exchange.lateness = market_.exchange.chance(0.5) ? 0 : 3'000;
        market_.network.pass(60'000);
        start(std::nullopt);
        initial_equity_ = wallet_->equity();
        save();
    }

    void live_through(int days) {
        for (int day = 0; day < days; ++day) {
            SCOPED_TRACE(day);
            market_.network.faults = market_.exchange.chance(0.3) ? 0 : 0.15;
            market_.network.kills = market_.exchange.chance(0.7) ? 0 : 0.02;
            try {
                if (market_.exchange.chance(0.3)) go_on();
                trade();
            } catch (const Killed&) {
                ++killed_;
                start(saved_);
            }
            if (day % 3 == 0) {
                ASSERT_NO_FATAL_FAILURE(check());
            }
        }
    }
    std::size_t killed() const { return killed_; }
    std::size_t orders() const { return market_.exchange.orders.size(); }

private:
    void start(const std::optional<Saved>& from) {
        const double kills = std::exchange(market_.network.kills, 0);
        wallet_.emplace(market_.open());
        if (from) {
            ASSERT_TRUE(wallet_->restore_state(from->account));
        }
        (void)wallet_->refresh_account();  // at once: an order of the last process can still be under way
        belief_ = from ? from->belief : Belief();
        is_out_.clear();
        std::vector<Units> owned;
        for (const auto& [symbol, units] : belief_) owned.push_back({symbol, units});
        wallet_->begin_run(owned);
        market_.network.kills = kills;
    }
    // Goes on from the saved state in the same process, which may have ordered more since.
    void go_on() {
        wallet_->end_run();
        if (market_.exchange.chance(0.7)) trade_by_hand();
        ASSERT_TRUE(wallet_->restore_state(saved_.account));
        belief_ = saved_.belief;
        is_out_.clear();
        wallet_->begin_run({});
    }
    // The user looks after the account, and may sell what the run has bought.
    void trade_by_hand() {
        Exchange& exchange = market_.exchange;
        for (std::size_t looks = exchange.below(4); looks > 0; --looks) {
            market_.network.pass(3'600'000);
            exchange.happen(0.05);
            wallet_->advance(market_.bars());
            const Symbol symbol = market_.symbol(1);  // of which he has nothing else
            const double faults =
                std::exchange(market_.network.faults, 0);  // or a stop could trade before he does
            if (exchange.chance(0.3)) {
                wallet_->set_position({symbol, exchange.positions[symbol] * exchange.uniform(0, 1)});
            }
            market_.network.faults = faults;
        }
    }
    void save() { saved_ = {wallet_->snapshot_state(), belief_}; }

    void book(const std::vector<Fill>& fills) {
        for (const Fill& fill : fills) belief_[fill.symbol] += fill.signed_units();
    }

    void trade() {
        Exchange& exchange = market_.exchange;
        LiveWallet& wallet = *wallet_;
        for (int bar = 0; bar < 2; ++bar) {
            market_.network.pass(3'600'000 * 12);
            exchange.happen(0.05);
            if (exchange.chance(0.2)) exchange.trade_as_user(market_.symbol(2), exchange.uniform(-0.5, 1));
            book(wallet.advance(market_.bars()));
            book(wallet.poll_fills());
            const bool come_together = exchange.chance(0.5);
            if (come_together) wallet.gather_orders({});
            for (std::size_t orders = exchange.below(4); orders > 0; --orders) submit();
            if (come_together) wallet.send_orders();
            wallet.take_rejections();
        }
        book(wallet.poll_fills());
        if (exchange.chance(0.8)) save();
    }

    void submit() {
        Exchange& exchange = market_.exchange;
        LiveWallet& wallet = *wallet_;
        const Symbol symbol = market_.symbol(exchange.below(2));
        const double price = exchange.prices[symbol] * exchange.uniform(0.9, 1.1), held = belief_[symbol];
        // Beside the user's long, the venue would net a short.
        const bool can_short = !market_.venue.is_spot && symbol != market_.symbol(0);
        const Size all = Size::position_fraction(1.0);
        const auto note = [&](const Submission& order) {
            if (order) resting_.push_back(*order);
        };
        const std::size_t action = exchange.below(12);
        if (action < 4 || action == 8 || action == 10) is_out_[symbol] = action == 3;
        switch (action) {
            case 0:
            case 1:
                wallet.set_position({symbol, std::round(exchange.uniform(can_short ? -20 : 0, 20)) / 2});
                break;
            case 2:
                wallet.set(symbol, Side::buy, Size::value_fraction(exchange.uniform(0, 0.3)));
                break;
            case 3:
                is_out_[symbol] = wallet.cancel_limit(symbol).has_value();  // or it could buy after that
                wallet.close(symbol);
                break;
            case 4:
            case 5:
                note(wallet.set_stop(symbol, held < 0 ? price * 1.1 : price * 0.9, all));
                break;
            case 6:
                note(wallet.set_take_profit(symbol, held < 0 ? price * 0.9 : price * 1.1, all));
                break;
            case 7:
                wallet.cancel_protective(symbol);
                break;
            case 8:
                note(wallet.set_limit(symbol, Side::buy, Size::units(std::fabs(held) + 1), price * 0.95));
                break;
            case 9:
                wallet.cancel_limit(symbol);
                break;
            case 10:
                book(wallet.settle_position(symbol, std::round(exchange.uniform(can_short ? -5 : 0, 5))));
                break;
            case 11:
                if (!resting_.empty()) wallet.cancel(resting_[exchange.below(resting_.size())]);
                break;
        }
    }

    // Once the network and the market are quiet, everybody must agree.
    void check() {
        market_.network.faults = market_.network.kills = 0;
        market_.network.pass(60'000);
        market_.exchange.settle();
        for (int look = 0; look < 3; ++look) {  // a stop that has just been placed can trade at once
            market_.network.pass(2'000);
            book(wallet_->advance(market_.bars()));
            market_.exchange.settle();
        }
        for (const auto& [symbol, price] : market_.exchange.prices) {
            const double owned = market_.exchange.owned_by_clients(symbol);
            const bool is_remainder = belief_[symbol] == 0 && std::fabs(owned) < 0.03;
            ASSERT_NEAR(belief_[symbol], is_remainder ? 0 : owned, 1e-6) << symbol.str();
            ASSERT_NEAR(wallet_->position(symbol).units, belief_[symbol], 1e-6) << symbol.str();
        }
        ASSERT_NEAR(wallet_->equity(), earned(), 0.01);
        for (const auto& [symbol, is_out] : is_out_) {
            ASSERT_TRUE(!is_out || std::fabs(belief_[symbol]) < 0.02 || has_reason_to_be_in(symbol))
                << belief_[symbol] << " " << symbol.str();
        }

        std::set<std::string> resting, tracked, ids;
        for (const Exchange::Order& order : market_.exchange.orders) {
            if (order.client_id.empty()) continue;
            if (order.is_open) resting.insert(order.client_id);
            ASSERT_TRUE(ids.insert(order.client_id).second) << "an id was used twice";
        }
        const Json state = wallet_->snapshot_state();
        for (const Json& order : *state["orders"].list()) {
            if (!*order["is_over"].boolean()) tracked.insert(*order["client_id"].text());
        }
        ASSERT_EQ(tracked, resting);
    }

    // Whoever wants to be out says so once. But the market may have had no more for his order, and a limit that rested
    // on can have filled after it.
    bool has_reason_to_be_in(const Symbol& symbol) const {
        for (const Exchange::Execution& fill : market_.exchange.executions | std::views::reverse) {
            const Exchange::Order& order = market_.exchange.orders[fill.order];
            if (order.symbol != symbol || order.client_id.empty()) continue;
            return order.kind == OrderKind::limit ||
                   (!order.is_open && order.traded.units < order.units - 1e-9);
        }
        return false;
    }

    // What the account must be worth to the run, by the run's own orders.
    double earned() const {
        double equity = initial_equity_;
        for (const Exchange::Order& order : market_.exchange.orders) {
            if (order.client_id.empty()) continue;
            equity -= toward(order.side, order.traded.cost) + order.traded.fee;
        }
        for (const auto& [symbol, price] : market_.exchange.prices)
            equity += market_.exchange.owned_by_clients(symbol) * price;
        return equity;
    }

    Marketplace market_;
    double initial_equity_ = 0;
    std::optional<LiveWallet> wallet_;
    Belief belief_;
    std::map<Symbol, bool> is_out_;  // whether closing it was the last wish
    std::vector<OrderId> resting_;   // that were asked for, in any process
    Saved saved_;
    std::size_t killed_ = 0;
};

class RandomDays : public testing::TestWithParam<Venue> {};

TEST_P(RandomDays, LeaveNothingThatTheStrategyDoesNotKnow) {
    std::size_t killed = 0, orders = 0;
    for (std::uint64_t seed = 0; seed < 30; ++seed) {
        SCOPED_TRACE(seed);
        Days days(GetParam(), seed);
        ASSERT_NO_FATAL_FAILURE(days.live_through(12));
        killed += days.killed();
        orders += days.orders();
    }
    EXPECT_GT(killed, 15);
    EXPECT_GT(orders, 500);
}

INSTANTIATE_TEST_SUITE_P(Venues, RandomDays, testing::ValuesIn(venues()),
                         [](const auto& venue) { return venue.param.name; });

}  // namespace
}  // namespace torvex
