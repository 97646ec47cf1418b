// The laws of portfolios, over long random runs.
#include "random_children.h"

namespace torvex {
namespace {

struct Run {
    const char* name;
    PaperSettings settings;
    TradingCosts costs;
};
const TradingCosts dear{
    PercentageCommission{0.001}, FixedBpsSpread{5}, VolumeParticipationSlippage{0.1, 0.5, 2.0}, {}};
const Run runs[] = {
    {"free", {}, {}},
    {"costs", {}, dear},
    {"margin", {.leverage = 2, .maintenance_margin = 0.2}, dear},
};

PaperWallet opened(const Run& run) {
    PaperWallet account = wallet_with(10'000, run.settings);
    for (const Symbol& symbol : symbols) account.set_costs_for(symbol, run.costs);
    return account;
}

Portfolio random_portfolio(std::size_t size, std::uint64_t seed) {
    Dice dice(seed);
    const Joint book{Book(10'000)};
    Children children;
    for (std::size_t i = 0; i < size; ++i) {
        children.emplace_back(std::to_string(i), random_shapes[dice.below(4)](10'000.0 / size, seed + i));
    }
    Portfolio::Setup setup{.rebalance = dice.signal(0.1),
                           .scale_down = dice.chance(0.5) ? proportional : largest_first};
    if (dice.chance(0.5)) {
        for (std::size_t i = 0; i < size; ++i) setup.shares.push_back(dice.source(-1, 2));
    }
    return Portfolio(book, std::move(children), std::move(setup));
}

RunReport run(Strategy& strategy, std::span<const Snapshot> bars, Wallet& account) {
    SnapshotSource source(bars);
    return drive(strategy, source, account);
}

double rounded(double value) { return std::round(value * 1e6) / 1e6; }

class PortfolioLaws : public testing::TestWithParam<Run> {};

TEST_P(PortfolioLaws, AnOnlyChildTradesAsItWouldAlone) {
    const auto told = [](const RunReport& report) {
        std::vector<std::string> lines;
        for (const auto& [bar, order] : report.fills) {
            lines.push_back(fill("{}: {} {} {} at {}, {}", bar, text(order.kind), rounded(order.signed_units()),
                                 order.symbol.str(), rounded(order.price), rounded(order.commission)));
        }
        return joined(lines, "\n");
    };
    const std::vector<Snapshot> bars = random_bars(1'000, 5);
    for (std::size_t shape = 0; shape < std::size(random_shapes); ++shape) {
        for (std::uint64_t seed = 0; seed < 4; ++seed) {
            SCOPED_TRACE(fill("shape {}, seed {}", shape, seed));
            PaperWallet alone = opened(GetParam()), shared = alone;
            Children child;
            child.emplace_back("only", random_shapes[shape](10'000, seed));
            Portfolio portfolio(Joint(Book(10'000)), child, {});
            const RunReport expected = run(*child.front().strategy, bars, alone);
            ASSERT_EQ(told(run(portfolio, bars, shared)), told(expected));
        }
    }
}

TEST_P(PortfolioLaws, TheChildrenTogetherAreTheAccount) {
    for (std::uint64_t seed = 0; seed < 10; ++seed) {
        SCOPED_TRACE(seed);
        const std::vector<Snapshot> bars = random_bars(1'000, seed);
        PaperWallet account = opened(GetParam());
        Portfolio portfolio = random_portfolio(2 + seed % 5, seed);
        const RunReport report = run(portfolio, bars, account);
        const Attribution& children = *report.attribution;
        ASSERT_EQ(children.bars(), bars.size());

        auto fill = report.fills.begin();
        auto child_fill = children.fills.begin();
        SymbolTable<double> left;
        for (std::size_t bar = 0; bar < bars.size(); ++bar) {
            for (; fill != report.fills.end() && fill->bar == bar; ++fill) {
                left[fill->order.symbol] += fill->order.signed_units();
            }
            for (; child_fill != children.fills.end() && child_fill->bar == bar; ++child_fill) {
                left[child_fill->order.symbol] -= child_fill->order.signed_units();
            }
            for (const auto& [symbol, units] : left) ASSERT_NEAR(units, 0, 1e-6) << bar << " " << symbol.str();
            double whole = 0;
            for (std::size_t row = 0; row < children.names.size(); ++row) whole += children.equity_of(row, bar);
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
    for (std::uint64_t seed = 0; seed < 6; ++seed) {
        SCOPED_TRACE(seed);
        const std::vector<Snapshot> bars = random_bars(500, seed);
        const std::size_t half = 200 + seed;
        PaperWallet account = opened(GetParam()), first = account, second = account;
        const auto built = [&] { return random_portfolio(2 + seed % 5, seed); };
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

INSTANTIATE_TEST_SUITE_P(Accounts, PortfolioLaws, testing::ValuesIn(runs),
                         [](const auto& run) { return run.param.name; });

}  // namespace
}  // namespace torvex
