// What it costs to run several strategies on one account, measured against the same strategies on accounts of
// their own.
#include "portfolio/portfolio.h"

#include "backtest/drive.h"
#include "indicators/series_of.h"
#include "market.h"
#include "strategies/single_asset.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex::bench {
namespace {

constexpr std::size_t kRunBars = 100'000, kChildren = 5;
const Symbol symbol = asset(0);

// Long while the price is above its average over a window that differs from child to child.
std::unique_ptr<Strategy> trend(std::size_t child) {
    const Source close = close_of(symbol);
    const Source average = over(make::sma(20 + 10 * child), close);
    SingleAssetRules rules;
    rules.longs().enter = over(make::gt({}), close, average);
    rules.longs().exit = over(make::lt({}), close, average);
    return std::make_unique<SingleAsset>(symbol, rules, Joint(Book(1000)));
}

void run(Strategy& strategy, std::span<const Snapshot> bars, double funds) {
    strategy.reset();
    PaperWallet account(funds);
    SnapshotSource source(bars);
    keep(drive(strategy, source, account));
}

const Comparisons portfolios([] {
    const std::vector<Snapshot> bars = market(kRunBars, 1);
    Children children;
    for (std::size_t i = 0; i < kChildren; ++i) children.emplace_back(std::to_string(i), trend(i));
    Portfolio portfolio(Joint(Book(1000 * kChildren)), children, {});
    compare(
        "5 strategies on one account, each alone", 2.2, kRunBars * kChildren,
        [&] { run(portfolio, bars, 1000 * kChildren); },
        [&] {
            for (const PortfolioChild& child : children) run(*child.strategy, bars, 1000);
        });
});

}  // namespace
}  // namespace torvex::bench
