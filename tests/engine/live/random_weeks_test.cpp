// Weeks of strategies on real accounts, with a new process each day that goes on from what the last one saved. Where
// nothing goes wrong they trade as on paper. Where anything can, nothing is bought twice, forgotten or left unguarded.
#include "accounts.h"
#include "backtest/drive.h"
#include "dice.h"
#include "indicators/makers.h"
#include "indicators/series_of.h"
#include "portfolio/portfolio.h"
#include "strategies/basket.h"
#include "strategies/pairs.h"
#include "strategies/rules.h"
#include "strategies/scope.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

constexpr std::size_t kDays = 40;

// --- strategies whose signals are drawn once and for all ---

using Built = std::unique_ptr<Strategy>;

Signal drawn(Dice& dice, double probability) {
    std::string bars;
    for (std::size_t day = 0; day < kDays; ++day) bars += dice.chance(probability) ? '1' : '0';
    return signal(bars);
}

// Stops that follow the price. On spot venues a target can't hold the same coins as well, and is only watched.
void guard(SideRules& rules, Side side, const Marketplace& market, const Symbol& symbol, Dice& dice) {
    const auto times = [&](double right) {
        return over(make::mul(), close_of(symbol), constant_source(right));
    };
    rules.stop = times(1 - toward(side, dice.real(0.02, 0.05)));
    if (!market.venue.is_spot && dice.chance(0.5))
        rules.target = times(1 + toward(side, dice.real(0.03, 0.05)));
}

Built basket(const Marketplace& market, std::uint64_t seed, double capital) {
    const auto rules_of = [&market, seed](const Scope& scope) {
        std::uint64_t number = 0;
        while (market.symbol(number) != scope.symbol) ++number;
        Dice dice(seed * 3 + number);
        std::vector<MaybeReal> scores;
        for (std::size_t day = 0; day < kDays; ++day) scores.push_back(dice.real(0, 1));
        BasketRules rules;
        rules.score = source(scores);
        rules.sizing = constant_source(0.3);
        guard(rules.longs(), Side::buy, market, scope.symbol, dice);
        return rules;
    };
    const Selection best = Selection::top_bottom(2, 0, Selection::everything());
    return std::make_unique<Basket>(
        Joint(Book(capital)),
        Basket::Setup{
            .rules = rules_of, .selection = best, .rebalance = over<Snapshot>(make::every(1 + seed % 3))});
}
Built basket(const Marketplace& market, std::uint64_t seed) { return basket(market, seed, 100'000); }

// Two children on one coin, two on another, and a basket of all. Some resize on each day, and some have their capital brought
// back to the weights.
Built portfolio(const Marketplace& market, std::uint64_t seed) {
    Dice dice(seed);
    Children children;
    const double resizes = dice.one_of(std::array{0.0, 0.2, 1.0});
    const bool has_basket = dice.chance(0.3);
    const double capital = has_basket ? 20'000 : 25'000;
    for (const std::size_t coin : {0, 0, 1, 1}) {
        const Scope scope{market.symbol(coin), Joint(Book(capital))};
        SingleAssetRules rules;
        const Side side = !market.venue.is_spot && coin == 1 && dice.chance(0.5) ? Side::sell : Side::buy;
        rules.on(side).enter = drawn(dice, 0.3);
        rules.on(side).exit = drawn(dice, 0.1);
        guard(rules.on(side), side, market, scope.symbol, dice);
        rules.sizing = constant_source(dice.real(0.1, 0.3));
        rules.rebalance = drawn(dice, resizes);
        children.emplace_back(
            fill("{}", children.size()),
            std::make_unique<SingleAsset>(scope.symbol, std::move(rules), scope.book, scope.position));
    }
    if (has_basket) children.emplace_back("4", basket(market, seed, capital));
    return std::make_unique<Portfolio>(
        Joint(Book(100'000)), std::move(children),
        Portfolio::Setup{.rebalance = drawn(dice, dice.one_of(std::array{0.0, 0.2}))});
}

// The user holds the first coin, and no venue has both sides of one.
Built single(const Marketplace& market, std::uint64_t seed) {
    Dice dice(seed);
    const Scope scope{market.symbol(1), Joint(Book(100'000))};
    SingleAssetRules rules;
    for (const Side side : kSides) {
        if (side == Side::sell && market.venue.is_spot) continue;
        rules.on(side).enter = drawn(dice, 0.2);
        rules.on(side).exit = drawn(dice, 0.1);
        guard(rules.on(side), side, market, scope.symbol, dice);
    }
    rules.rebalance = drawn(dice, 0.1);
    rules.sizing = constant_source(dice.real(0.1, 0.8));
    return std::make_unique<SingleAsset>(scope.symbol, std::move(rules), scope.book, scope.position);
}

Built pair(const Marketplace& market, std::uint64_t seed) {
    Dice dice(seed);
    TradeRules rules;
    for (const Side side : kSides) {
        rules.on(side).enter = drawn(dice, 0.2);
        rules.on(side).exit = drawn(dice, 0.15);
    }
    rules.sizing = constant_source(dice.real(0.1, 0.8));
    const Joint<Book> book(Book(100'000));
    return std::make_unique<Pairs>(Scope{market.symbol(1), book}, Scope{market.symbol(2), book},
                                   constant_source(0), std::move(rules), drawn(dice, 0.1));
}

using Build = Built(const Marketplace& market, std::uint64_t seed);

// --- their weeks ---

struct SavedDay {
    Json strategy, account;
};

class Weeks {
public:
    Weeks(const Venue& venue, Build* build, std::uint64_t seed, double faults)
        : market_(venue, seed), build_(build), dice_(seed), seed_(seed), faults_(faults) {
        market_.exchange.fee_rate = 0;
        if (dice_.chance(0.3)) market_.exchange.largest = 40;
        market_.exchange.trade_as_user(market_.symbol(0), 3);
        market_.network.pass(60'000);
        paper_.begin_run({});
    }

    void live_through(std::size_t days) {
        const Built on_paper = build_(market_, seed_);
        for (std::size_t day = 0; day < days; ++day) {
            SCOPED_TRACE(day);
            const Snapshot bar = next_bar();
            if (faults_ == 0) {
                SnapshotSource bars({&bar, 1});
                note(drive(*on_paper, bars, paper_), day, told_on_paper_);
            }
            const bool is_quiet = faults_ == 0 || day % 4 == 0;  // the first has nothing to go on from
            int tries = 0;  // who has to look for many orders needs some time in peace
            for (bool is_done = false; !is_done;) {
                market_.exchange.parts = is_quiet ? 0 : 0.3;
                if (is_quiet) market_.exchange.settle();
                market_.network.faults = is_quiet ? 0 : faults_;
                market_.network.kills = is_quiet ? 0 : 0.02 / ++tries;
                // Instruments are suspended, other programs trade on the account, and bars are missed.
                const auto happens = [&] { return !is_quiet && dice_.chance(0.2); };
                market_.exchange.refused.reset();
                if (happens()) market_.exchange.refused = market_.symbol(dice_.below(2));
                if (happens()) market_.exchange.trade_as_user(market_.symbol(0), dice_.real(-0.5, 1));
                is_done = run(bar, day, is_quiet, !happens());
            }
            if (testing::Test::HasFatalFailure()) return;
        }
        if (faults_ > 0) return;
        for (const auto& [key, traded] : told_on_paper_) told_[key];
        std::map<std::pair<std::size_t, Symbol>, std::array<double, 2>> held;
        for (const auto& [key, live] : told_) {
            const auto& [day, child, symbol, kind, side, is_crumb] = key;
            if (day + 1 == days) break;  // paper tells no more
            SCOPED_TRACE(fill("child {} trades {} on day {}", child, symbol.str(), day));
            const Traded& paper = told_on_paper_[key];
            auto& [units, units_on_paper] = held[{child, symbol}];
            units += toward(side, live.units), units_on_paper += toward(side, paper.units);
            ASSERT_NEAR(units, units_on_paper, 1 + 0.02 * std::fabs(units_on_paper));
            if (live.units < 1 || paper.units < 1) continue;
            ASSERT_NEAR(live.cost / live.units, paper.cost / paper.units, 0.02);  // two ticks
        }
    }
    std::size_t killed() const { return killed_; }
    std::size_t stopped() const {
        return static_cast<std::size_t>(std::ranges::count_if(
            market_.exchange.orders, [](const auto& order) { return order.is_triggered && !order.is_open; }));
    }

private:
    // The market passes through each level on its way.
    Snapshot next_bar() {
        Exchange& exchange = market_.exchange;
        Snapshot bar;
        for (auto& [symbol, price] : exchange.prices) {
            const double open = price;
            double close = std::clamp(open * dice_.real(0.95, 1.053), 50.0, 200.0);
            // Venues round levels to ticks, and the market passes both or none.
            const auto is_near = [&](const Exchange::Order& order) {
                return order.is_open && order.symbol == symbol &&
                       std::fmin(std::fabs(order.price - close),
                                 std::fabs(order.take_profit.value_or(0) - close)) < 0.01;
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
        // What was under way arrives in a restless market, and the night is quiet.
        market_.network.pass(60'000);
        market_.network.faults = 0;
        market_.network.pass(86'340'000);
        return bar;
    }

    // One process, which can only take the bar in, and may be that of the day before. Tells whether it has come to its end.
    bool run(const Snapshot& bar, std::size_t day, bool is_quiet, bool trades) {
        const bool goes_on = process_ && seed_ % 2;  // in half of the lives
        if (!goes_on) process_.emplace(build_(market_, seed_), market_.open());
        auto& [strategy, account] = *process_;
        try {
            if (saved_ && !goes_on) {
                EXPECT_TRUE(strategy->load_state(saved_->strategy));
                EXPECT_TRUE(account.restore_state(saved_->account));
            }
            account.begin_run(strategy->owned_positions());
            SnapshotSource bars({&bar, 1});
            const RunReport report = drive(*strategy, bars, account, {.trades = trades});
            saved_ = {*parse_json(strategy->save_state().write()),
                      *parse_json(account.snapshot_state().write())};
            note(report, day, told_);
        } catch (const Killed&) {
            ++killed_;
            process_.reset();
            return false;
        }
        if (is_quiet) {
            std::map<Symbol, Owned> owned =
                strategy->owners() ? owned_by_children() : owned_by(strategy->owned_positions());
            check(account, owned);
        }
        return true;
    }

    // By day and child. Crumbs are what the stop of a sibling has left of a lot.
    using Trades = std::map<std::tuple<std::size_t, std::size_t, Symbol, OrderKind, Side, bool>, Traded>;
    void note(const RunReport& report, std::size_t day, Trades& told) const {
        const auto add = [&](std::size_t owner, const Fill& order) {
            // What is ordered on one bar is told by the next on paper.
            const bool is_next = &told == &told_on_paper_ && order.kind == OrderKind::market;
            Traded& traded =
                told[{day - is_next, owner, order.symbol, order.kind, order.side, order.units < 1}];
            traded = traded + Traded{order.units, order.units * order.price, 0};
        };
        if (report.attribution) {
            for (const ChildFill& fill : report.attribution->fills) add(fill.child, fill.fill);
        } else {
            for (const BarFill& fill : report.fills) add(0, fill.fill);
        }
    }

    struct Owned {
        double units = 0, guarded = 0;
    };
    std::map<Symbol, Owned> owned_by_children() const {
        const Json& clearing = saved_->strategy["inner"];
        std::vector<Ledger> ledgers;
        std::vector<SymbolTable<ExitLevels>> levels;
        SymbolTable<Flow> crossed;
        EXPECT_TRUE(load(clearing["ledgers"], ledgers) && load(clearing["protective"], levels) &&
                    load(clearing["crossed"], crossed) && load(clearing["unclaimed"], ledgers.emplace_back()));
        levels.emplace_back();  // nobody's
        double cash = 0, earned = 100'000;
        for (const Ledger& ledger : ledgers) cash += ledger.cash;
        for (const Exchange::Order& order : market_.exchange.orders) {
            if (!order.client_id.empty()) earned -= toward(order.side, order.traded.cost);
        }
        EXPECT_NEAR(cash, earned, 1);  // a crumb is told before it is sold
        std::map<Symbol, Owned> owned;
        for (const auto& [symbol, price] : market_.exchange.prices) {
            const Flow* exchange = crossed.find(symbol);
            for (std::size_t row = 0; row < ledgers.size(); ++row) {
                const double own = ledgers[row].position(symbol) + (exchange ? exchange->delta_of(row) : 0);
                const bool is_nobody = row + 1 == ledgers.size(),
                           may_be_short = !market_.venue.is_spot && symbol == market_.symbol(1) && row < 4;
                // No venue trades less than that.
                EXPECT_TRUE(is_nobody ? std::fabs(own) < 0.01 : own > -0.01 || may_be_short)
                    << row << " holds " << own << " " << symbol.str();
                owned[symbol].units += own;
                const ExitLevels* guards = levels[row].find(symbol);
                // Whose exit was refused is guarded as before.
                const Json::List& children = *saved_->strategy["children"].list();
                const bool is_left_over =
                    !is_nobody && children[row]["state"]["position"]["is_left_over"] == Json(true);
                if ((guards && !guards->is_empty()) || is_left_over) owned[symbol].guarded += std::fabs(own);
            }
        }
        return owned;
    }
    // Whoever has no children sets a stop on the day after his entry.
    std::map<Symbol, Owned> owned_by(const std::vector<Units>& positions) const {
        std::map<Symbol, Owned> owned;
        for (const auto& [symbol, units] : positions) {
            owned[symbol] = {units, build_ == pair ? 0 : std::fabs(units)};
        }
        return owned;
    }
    bool has_grown_today(const Symbol& symbol) const {
        const Exchange& exchange = market_.exchange;
        return std::ranges::any_of(exchange.executions, [&](const Exchange::Execution& fill) {
            const Exchange::Order& order = exchange.orders[fill.order];
            return fill.symbol == symbol && fill.time > exchange.now - 3'600'000 && !order.client_id.empty() &&
                   order.kind == OrderKind::market && !order.reduces &&
                   !(exchange.is_spot && order.side == Side::sell);
        });
    }

    void check(const LiveWallet& account, std::map<Symbol, Owned>& all) {
        for (const auto& [symbol, price] : market_.exchange.prices) {
            const auto [held, guarded] = all[symbol];
            double resting = 0;
            for (const Exchange::Order& order : market_.exchange.orders) {
                const bool is_leg = order.kind == OrderKind::stop || order.kind == OrderKind::take_profit;
                if (order.is_open && is_leg && order.symbol == symbol)
                    resting += order.units - order.traded.units;
            }
            const double owned = market_.exchange.owned_by_clients(symbol);
            ASSERT_NEAR(held, account.position(symbol).units, 1e-6) << symbol.str();
            ASSERT_NEAR(held, owned, 0.05) << symbol.str();
            if (build_ == portfolio || !has_grown_today(symbol)) {
                ASSERT_NEAR(resting, guarded, 1 + 0.03 * guarded) << symbol.str();
            }
            ASSERT_NEAR(market_.exchange.positions[symbol] - owned, market_.exchange.users[symbol], 1e-6);
        }
    }

    Marketplace market_;
    Build* build_;
    Dice dice_;
    std::uint64_t seed_;
    double faults_;
    PaperWallet paper_{100'000};
    std::optional<std::pair<Built, LiveWallet>> process_;
    std::optional<SavedDay> saved_;
    Trades told_, told_on_paper_;
    std::size_t killed_ = 0;
};

struct Shape {
    const char* name;
    Build* build;
    std::uint64_t lives;
    std::size_t stopped, killed;  // at least so often
};
constexpr Shape kShapes[] = {{"portfolio", portfolio, 13, 50, 20},
                             {"single", single, 4, 5, 4},
                             {"basket", basket, 4, 10, 4},
                             {"pair", pair, 4, 0, 4}};

struct Case {
    Venue venue;
    Shape shape;
};
// Where nothing is sold short there are no pairs.
std::vector<Case> cases() {
    std::vector<Case> cases;
    for (const Venue& venue : venues()) {
        for (const Shape& shape : kShapes) {
            if (!venue.is_spot || shape.build != pair) cases.push_back({venue, shape});
        }
    }
    return cases;
}
void PrintTo(const Case& row, std::ostream* out) { *out << row.venue.name << " " << row.shape.name; }

class RandomWeeks : public testing::TestWithParam<Case> {
protected:
    // Gives how often something has happened in all of them.
    std::size_t live(double faults, std::size_t (Weeks::*count)() const) {
        std::size_t counted = 0;
        for (std::uint64_t seed = 0; seed < GetParam().shape.lives; ++seed) {
            SCOPED_TRACE(seed);
            Weeks weeks(GetParam().venue, GetParam().shape.build, seed, faults);
            weeks.live_through(kDays);
            if (HasFatalFailure()) break;
            counted += (weeks.*count)();
        }
        return counted;
    }
};

TEST_P(RandomWeeks, GoAsOnPaper) { EXPECT_GE(live(0, &Weeks::stopped), GetParam().shape.stopped); }

TEST_P(RandomWeeks, LeaveNothingForgottenOrUnguarded) {
    EXPECT_GE(live(0.1, &Weeks::killed), GetParam().shape.killed);
}

INSTANTIATE_TEST_SUITE_P(Venues, RandomWeeks, testing::ValuesIn(cases()), [](const auto& row) {
    return fill("{}_{}", row.param.venue.name, row.param.shape.name);
});

}  // namespace
}  // namespace torvex
