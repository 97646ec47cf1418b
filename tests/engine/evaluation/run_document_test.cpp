#include "evaluation/run_document.h"

#include "base/parallel.h"
#include "random_documents.h"
#include "spec/document_text.h"

namespace torvex {
namespace {

const std::atomic<bool> never = false;

StrategyDocument read(std::string_view text) {
    return *StrategyDocument::read(document(text), DocumentKind::single, {});
}

// Bars of one symbol that go up and down, each on the stream that is given for it.
std::vector<Snapshot> waves(std::size_t count, auto stream) {
    std::vector<Snapshot> bars(count);
    for (std::size_t i = 0; i < count; ++i) {
        const double price = 100.0 + 10.0 * std::sin(0.1 * static_cast<double>(i));
        bars[i].push(Symbol("BTC"), StreamId(stream(i)),
                     {Candle{price, price + 1, price - 1, price, 1.0}, {}, {}});
    }
    return bars;
}
std::vector<Snapshot> hourly(std::size_t count) {
    return waves(count, [](std::size_t) { return "1h"; });
}

TEST(RunDocument, GivesTheSameReportOnEveryThread) {
    const std::vector<Snapshot> bars = hourly(500);
    const Market market(bars);
    const StrategyDocument trend = read("!ma_crossover {root: BTC, fast: 3, slow: 8}");
    const RunReport alone = *run_document(trend, market, {.cash = 1000.0}, never);
    EXPECT_GT(alone.fills.size(), 10u);

    std::vector<std::vector<double>> curves(64);
    parallel_for(curves.size(), never, [&](std::size_t i) {
        curves[i] = run_document(trend, market, {.cash = 1000.0}, never)->equity_curve;
    });
    for (const auto& curve : curves) EXPECT_EQ(curve, alone.equity_curve);
}

TEST(RunDocument, TradesAlikeWhateverOtherRunsHaveWorkedOut) {
    for (std::uint64_t seed = 0; seed < 500; ++seed) {
        Dice dice(seed);
        const std::vector<Snapshot> bars = even_market(dice, 300);
        const Market shared(bars);
        for (std::size_t run = 0; run < 4; ++run) {
            const RandomDocument random = random_document(dice);
            // It has nothing but its bars, and keeps all that it may be saved with.
            const auto strategy = *random.document.build(shared.columns(), 1000.0);
            SnapshotSource source(bars);
            PaperWallet account(1000.0);
            const RunReport alone = drive(*strategy, source, account);
            for (std::size_t again = 0; again < 2; ++again) {
                const Result<RunReport> report = run_document(random.document, shared, {.cash = 1000.0}, never);
                ASSERT_EQ(report->equity_curve, alone.equity_curve) << "seed " << seed << "\n" << random.text;
            }
        }
    }
}

TEST(RunDocument, StopsInTheMiddle) {
    const std::vector<Snapshot> bars = hourly(5);
    const std::atomic<bool> stop = true;
    EXPECT_THROW(run_document(read("!buy_and_hold {root: BTC}"), Market(bars), {}, stop), Stopped);
}

TEST(RunDocument, ChargesTheCostsOfTheBarsInterval) {
    AccountSettings account{.cash = 1000.0};
    account.costs.commission.by_interval["1h"] = FixedCommission{5.0};
    const auto commission = [&](const std::vector<Snapshot>& bars) {
        return run_document(read("!buy_and_hold {root: BTC}"), Market(bars), account, never)
            ->fills.at(0)
            .fill.commission;
    };
    EXPECT_EQ(commission(hourly(9)), 5.0);
    // Bars of several intervals are charged by none.
    EXPECT_EQ(commission(waves(9, [](std::size_t i) { return i % 2 ? "1h" : "1d"; })), 0.0);
}

TEST(RunDocument, RefusesAnAccountThatCannotOpen) {
    AccountSettings account{.cash = 1000.0, .paper = {.leverage = 0.0}};
    EXPECT_EQ(account.check().error().text(), "leverage must be finite and > 0, got 0");
    const Result<RunReport> report =
        run_document(read("!buy_and_hold {root: BTC}"), Market({}), account, never);
    EXPECT_EQ(report.error().text(), "leverage must be finite and > 0, got 0");
}

}  // namespace
}  // namespace torvex
