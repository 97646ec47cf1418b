// What a run adds to the work of its chains and its account, and what many symbols cost a basket.
#include "backtest/drive.h"
#include "indicators/series_of.h"
#include "market.h"
#include "strategies/basket.h"
#include "strategies/presets.h"
#include "wallet/paper/paper_wallet.h"

namespace torvex::bench {
namespace {

constexpr std::size_t kRunBars = 100'000;

// The same bars again and again.
class Cycle final : public BarSource {
public:
    Cycle(std::span<const Snapshot> bars, std::size_t count) : bars_(bars), left_(count) {}
    BarsAhead next() override {
        if (left_ == 0) return {};
        if (once_.size() == 0) once_.restart(bars_);
        --left_;
        return once_.next();
    }
    std::size_t size() const override { return left_; }

private:
    std::span<const Snapshot> bars_;
    SnapshotSource once_{{}};
    std::size_t left_;
};

const Symbol traded = asset(0);

// A crossover of averages as one would write it without the rest.
void crossover_by_hand(SingleAsset& rules, std::span<const Snapshot> bars) {
    Cycle source(bars, kRunBars);
    PaperWallet account(1000);
    Position position;
    Book book(1000);
    std::vector<double> equity;
    const auto all = Size::value_fraction(1.0);
    for (BarsAhead ahead = source.next(); !ahead.empty(); ahead = source.next()) {
        const Snapshot& bar = ahead.now();
        const SymbolBar fed{traded, *bar.bar_of(traded)};
        for (const Fill& fill : account.advance({&fed, 1})) {
            position.apply(fill);
            book.apply(fill);
        }
        position.update(fed.bar);
        book.update(traded, fed.bar);
        const bool up = rules.longs().enter->update(bar).value_or(false),
                   down = rules.longs().exit->update(bar).value_or(false);
        keep(rules.shorts().enter->update(bar));
        keep(rules.shorts().exit->update(bar));
        if (up && !position.is_long()) account.set(traded, Side::buy, all);
        if (down && !position.is_short()) account.set(traded, Side::sell, all);
        equity.push_back(account.equity());
    }
    keep(equity);
}

const Comparisons runs([] {
    const std::vector<Snapshot> bars = market(10'000, 1);
    SingleAsset strategy = *ma_crossover(traded, 10, 30), peer = strategy;
    compare(
        "a run of one symbol", 1.5, kRunBars,
        [&] {
            strategy.reset();
            Cycle source(bars, kRunBars);
            PaperWallet account(1000);
            keep(drive(strategy, source, account));
        },
        [&] {
            peer.reset();
            crossover_by_hand(peer, bars);
        });
});

void basket(std::span<const Snapshot> bars, std::size_t symbols) {
    const auto rules_of = [](const Scope& scope) {
        BasketRules rules;
        rules.score = over(make::roc(10), close_of(scope.symbol));
        rules.sizing = constant_source(0.05);
        return rules;
    };
    Basket strategy(Joint(Book(1e6)), {.rules = rules_of,
                                       .selection = Selection::quantile(0.1, 0.1, Selection::everything()),
                                       .rebalance = over<Snapshot>(make::every(20))});
    Cycle source(bars, kRunBars / symbols);
    PaperWallet account(1e6);
    keep(drive(strategy, source, account));
}

const Comparisons baskets([] {
    const std::vector<Snapshot> many = market(kRunBars / 500, 500), few = market(kRunBars / 100, 10);
    compare(
        "a basket's bar: 500 symbols against 10", 3.2, kRunBars, [&] { basket(many, 500); },
        [&] { basket(few, 10); });
});

}  // namespace
}  // namespace torvex::bench
