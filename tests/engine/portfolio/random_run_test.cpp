// The laws of portfolios, over long random runs.
#include <numeric>
#include <random>

#include "indicators/makers.h"
#include "portfolio/portfolio.h"
#include "strategies/shapes.h"
#include "strategies/single_asset.h"

namespace torvex {
namespace {

// Asks for positions at random, always on the same side and mostly for whole lots, so that siblings often trade
// with each other.
class Trader final : public Strategy {
public:
    // The most that it asks for in tenths of what it has.
    Trader(Side side, std::uint64_t seed, unsigned most = 9) : side_(side), most_(most), seed_(seed) {}

    bool update(const BarsAhead&) override { return ++bar_; }
    void trade(Wallet& account) override {
        std::mt19937_64 random(seed_ + bar_);
        const Size all = Size::position_fraction(1.0);
        const auto chance = [&](int percent) { return random() % 100 < static_cast<unsigned>(percent); };
        for (const Symbol& symbol : {btc, eth}) {
            const double price = account.price(symbol).value_or(0.0);
            if (price == 0.0) continue;
            if (chance(20)) account.set_position({symbol, toward(side_, 5.0 * (random() % 4))});
            if (chance(5)) account.set(symbol, side_, Size::value_fraction(0.1 * (random() % (most_ + 1))));
            if (chance(5)) account.set(symbol, side_, Size::funds_fraction(0.1 * (random() % (most_ + 1))));
            if (chance(10)) account.cancel_protective(symbol);
            if (chance(30)) account.set_stop(symbol, price - toward(side_, 0.03 * price), all);
            if (chance(30)) account.set_take_profit(symbol, price + toward(side_, 0.03 * price), all);
        }
    }
    bool is_ready() const override { return true; }
    void on_fill(const Fill&) override {}
    std::vector<Units> owned_positions() const override { return {}; }
    void force_rebalance(const std::vector<Symbol>*) override {}
    void reset() override { bar_ = 0; }
    Json save_state() const override { return bar_; }
    Status load_state(const Json& saved) override { return load(saved, bar_); }
    std::unique_ptr<Strategy> copy() const override { return std::make_unique<Trader>(*this); }
    Shape shape() const override { return {}; }

private:
    Side side_;
    unsigned most_;
    std::uint64_t seed_, bar_ = 0;
};

struct Conditions {
    const char* name;
    PaperSettings settings;
    TradingCosts costs;
};
const TradingCosts dear{
    PercentageCommission{0.001}, FixedBpsSpread{5}, VolumeParticipationSlippage{0.1, 0.5, 2.0}, {}};
const Conditions conditions[] = {
    {"free", {}, {}},
    {"costs", {}, dear},
    {"margin", {.leverage = 2, .maintenance_margin = 0.2}, dear},
    {"carry",
     {.leverage = 2, .margin_rate = 0.1, .bar_year_fraction = 0.01},
     {.carry = AnnualRate{0.1, {}, {}}}},
};

PaperWallet opened(const Conditions& conditions) {
    PaperWallet account = wallet_with(10'000, conditions.settings);
    for (const char* symbol : {"BTC", "ETH", "SOL", "ADA", "XRP"}) {
        account.set_costs_for(Symbol(symbol), conditions.costs);
    }
    return account;
}

// Three traders, the last of them on the short side, and mostly some strategies of other shapes.
Portfolio random_portfolio(std::uint64_t seed) {
    std::mt19937_64 random(seed);
    Children children;
    for (const Side side : {Side::buy, Side::buy, Side::sell}) {
        children.emplace_back("trader", std::make_unique<Trader>(side, random()));
    }
    for (const ShapeRow& shape : shapes) {
        if (seed % 3 && random() % 2) children.emplace_back(shape.name, shape.build(2'000).strategy);
    }
    Portfolio::Setup setup{.scale_down = seed % 2 ? proportional : largest_first};
    if (seed % 3) setup.rebalance = over<Snapshot>(make::every(10));
    for (std::size_t i = 0; seed % 3 == 1 && i < children.size(); ++i) {
        std::vector<MaybeReal> shares;
        for (int bar = 0; bar < 1'000; ++bar) shares.push_back(static_cast<double>(random() % 4) - 1.0);
        setup.moving_weights.push_back(source(shares));
    }
    return Portfolio(Joint(Book(10'000)), std::move(children), std::move(setup));
}

double rounded(double value) { return std::round(value * 1e6) / 1e6; }

class PortfolioLaws : public testing::TestWithParam<Conditions> {};

TEST_P(PortfolioLaws, AnOnlyChildTradesAsItWouldAlone) {
    const auto told = [](const RunReport& report) {
        std::vector<std::string> lines;
        for (const auto& [bar, order] : report.fills) {
            lines.push_back(fill("{}: {} {} {} at {}, {}", bar, text(order.kind), rounded(order.signed_units()),
                                 order.symbol.str(), rounded(order.price), rounded(order.commission)));
        }
        for (const auto& [bar, refused] : report.rejections) {
            lines.push_back(fill("{}: {} {}", bar, refused.symbol.str(), text(refused.error)));
        }
        std::ranges::sort(lines);  // stops of one bar may fill in another order
        return joined(lines, "\n");
    };
    for (const std::uint64_t seed : {1, 2, 3}) {
        const std::vector<Snapshot> bars = market(seed, 1'000);
        for (const ShapeRow& shape : shapes) {
            SCOPED_TRACE(fill("{}, seed {}", shape.name, seed));
            PaperWallet alone = opened(GetParam()), shared = alone;
            const std::unique_ptr<Strategy> child = shape.build(10'000).strategy;
            Portfolio portfolio(Joint(Book(10'000)), {{PortfolioChild(shape.name, child->clone())}}, {});
            const RunReport expected = run(*child, bars, alone);
            ASSERT_EQ(told(run(portfolio, bars, shared)), told(expected));
        }
    }
}

TEST_P(PortfolioLaws, TheChildrenTogetherAreTheAccount) {
    const bool is_charged = GetParam().settings.bar_year_fraction.has_value();  // for what is held
    for (std::uint64_t seed = 0; seed < 10; ++seed) {
        SCOPED_TRACE(seed);
        const std::vector<Snapshot> bars = market(seed, 1'000);
        PaperWallet account = opened(GetParam());
        Portfolio portfolio = random_portfolio(seed);
        const RunReport report = run(portfolio, bars, account);
        const Attribution& children = *report.attribution;
        ASSERT_EQ(children.bars(), bars.size());

        auto fill = report.fills.begin();
        auto child_fill = children.fills.begin();
        std::vector<SymbolTable<double>> held(children.names.size());
        SymbolTable<double> left, prices;
        std::vector cash(children.equity.begin(), children.equity.begin() + children.names.size());
        for (std::size_t bar = 0; bar < bars.size(); ++bar) {
            for (; fill != report.fills.end() && fill->bar == bar; ++fill) {
                left[fill->fill.symbol] += fill->fill.signed_units();
            }
            for (; child_fill != children.fills.end() && child_fill->bar == bar; ++child_fill) {
                const Fill& order = child_fill->fill;
                left[order.symbol] -= order.signed_units();
                held[child_fill->child][order.symbol] += order.signed_units();
                cash[child_fill->child] -= order.signed_units() * order.price + order.commission;
            }
            bars[bar].each_symbol(
                [&](const Symbol& symbol, const Atom& atom) { prices[symbol] = atom.candle->close; });
            for (const auto& [symbol, units] : left) ASSERT_NEAR(units, 0, 1e-6) << bar << " " << symbol.str();
            for (const auto& [symbol, units] : held[0]) ASSERT_GT(units, -1e-6) << bar << " " << symbol.str();
            for (const auto& [symbol, units] : held[2]) ASSERT_LT(units, 1e-6) << bar << " " << symbol.str();
            double whole = 0;
            for (std::size_t row = 0; row < children.names.size(); ++row) {
                const double equity = children.equity_of(row, bar);
                double earned = cash[row];
                for (const auto& [symbol, units] : held[row]) earned += units * prices[symbol];
                const double left_of_it = equity - children.moved[bar * children.names.size() + row];
                ASSERT_GT(earned, left_of_it - 1e-5) << bar << ": holding costs something, and earns nothing";
                ASSERT_TRUE(is_charged || earned < left_of_it + 1e-5) << bar;
                whole += equity;
            }
            ASSERT_NEAR(whole, report.equity_curve[bar], 1e-5) << bar;
        }
        ASSERT_EQ(child_fill, children.fills.end());
    }
}

TEST_P(PortfolioLaws, NoOneNoticesThatItWasSaved) {
    const auto told = [](const RunReport& report, std::size_t first_bar) {
        std::vector<std::string> lines;
        for (const auto& [bar, order] : report.fills) {
            if (bar >= first_bar)
                lines.push_back(fill("{}: {} {} {} {} {}", bar - first_bar, order.id.number, order.symbol.str(),
                                     order.signed_units(), order.price, order.commission));
        }
        for (const auto& [child, bar, order, crossed] : report.attribution->fills) {
            if (bar >= first_bar)
                lines.push_back(fill("{}: {} {} {} {}", bar - first_bar, child, order.id.number,
                                     order.symbol.str(), order.signed_units()));
        }
        return joined(lines, "\n");
    };
    constexpr std::size_t half = 70;
    for (std::uint64_t seed = 0; seed < 30; ++seed) {
        SCOPED_TRACE(seed);
        const std::vector<Snapshot> bars = market(seed, 2 * half);
        PaperWallet account = opened(GetParam()), first = account, second = account;
        const auto built = [&] { return random_portfolio(seed); };
        Portfolio steady = built(), before = built(), after = built();
        const RunReport whole = run(steady, bars, account);

        run(before, std::span(bars).first(half), first);
        const Status loaded = after.load_state(*parse_json(before.save_state().write()));
        ASSERT_TRUE(loaded) << loaded.error().text();
        ASSERT_TRUE(second.restore_state(*parse_json(first.snapshot_state().write())));
        const RunReport rest = run(after, std::span(bars).subspan(half), second);
        ASSERT_EQ(told(rest, 0), told(whole, half));
        ASSERT_TRUE(std::ranges::equal(rest.equity_curve, std::span(whole.equity_curve).subspan(half)));
        ASSERT_EQ(after.save_state().write(), steady.save_state().write());

        const std::unique_ptr<Strategy> copy = before.clone();
        const RunReport copied = run(*copy, std::span(bars).subspan(half), first);
        ASSERT_EQ(copied.equity_curve, rest.equity_curve);
    }
}

// Whatever its siblings hold or lose, on an account that has lent each of them as much as it may, and wherever that opens.
TEST(PortfolioLaw, EachChildTradesAsItWouldAlone) {
    using Told = std::vector<std::pair<std::uint64_t, std::string>>;
    const auto tell = [](Told& told, std::uint64_t bar, const Fill& order) {
        told.push_back(
            {bar, fill("{} {} {} at {}", text(order.kind), std::round(order.signed_units() * 1e3) / 1e3,
                       order.symbol.str(), rounded(order.price))});
    };
    for (std::uint64_t seed = 0; seed < 60; ++seed) {
        std::mt19937_64 random(seed);
        std::vector<Snapshot> bars;
        for (const Snapshot& sound : market(seed, 350, 0.1)) {
            Snapshot& bar = bars.emplace_back();
            for (auto [symbol, stream, atom] : sound.entries()) {
                if (random() % 50 == 0) atom.candle->open *= random() % 2 ? 10.0 : 0.1;  // a digit has slipped
                bar.push(symbol, stream, atom);
            }
        }
        const PaperSettings settings =
            seed % 2 ? PaperSettings{.leverage = 3, .max_gross = 2} : PaperSettings();
        // Children begin together, once all of them are ready.
        const auto run_ready = [&](const Strategy& strategy, double funds) {
            const std::unique_ptr<Strategy> clone = strategy.clone();
            PaperWallet account = wallet_with(funds, settings);
            SnapshotSource before{std::span(bars).first(100)};
            drive(*clone, before, account, {.trades = false});
            return run(*clone, std::span(bars).subspan(100), account);
        };
        Children children;
        for (const Side side : {Side::buy, Side::sell}) {
            children.emplace_back("trader", std::make_unique<Trader>(side, random(), 3));
        }
        for (const ShapeRow& shape : shapes) children.emplace_back(shape.name, shape.build(100'000).strategy);
        std::shuffle(children.begin(), children.end(), random);
        children.erase(children.begin() + 2 + static_cast<int>(random() % 4), children.end());

        const double funds = 100'000.0 * static_cast<double>(children.size());
        const RunReport together = run_ready(Portfolio(Joint(Book(funds)), children, {}), funds);
        for (std::size_t row = 0; row < children.size(); ++row) {
            const RunReport alone = run_ready(*children[row].strategy, 100'000);
            const std::uint64_t end =
                std::min(alone.ruin_bar.value_or(bars.size()), together.ruin_bar.value_or(bars.size()));
            Told told, expected;
            for (const auto& [child, bar, order, crossed] : together.attribution->fills) {
                if (child == row && bar < end) tell(told, bar, order);
            }
            for (const auto& [bar, order] : alone.fills) {
                if (bar < end) tell(expected, bar, order);
            }
            std::ranges::sort(told);
            std::ranges::sort(expected);
            const auto [own, others] = std::ranges::mismatch(told, expected);
            const auto line = [](const auto& told, auto at) {
                return at == told.end() ? "" : fill("{}: {}", at->first, at->second);
            };
            EXPECT_EQ(line(told, own), line(expected, others)) << seed << " " << children[row].name;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Accounts, PortfolioLaws, testing::ValuesIn(conditions),
                         [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace torvex
