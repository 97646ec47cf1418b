// What it costs to judge a run: its document, its rolling windows, and its Monte Carlo pass.
#include <algorithm>
#include <random>
#include <thread>

#include "metrics/windows.h"
#include "montecarlo/montecarlo.h"
#include "ratio.h"

namespace torvex::bench {
namespace {

constexpr MetricSettings kYear = {.bars_per_year = 252, .risk_free_rate = 0.02};
const std::atomic<bool> never = false;

// A random walk with a trade of 20 bars in every 100.
RunReport random_run(std::size_t bars, std::uint64_t seed) {
    std::mt19937_64 random(seed);
    std::normal_distribution<double> step(0.0005, 0.01);
    RunReport report;
    report.initial_equity = 1000.0;
    double equity = 1000.0;
    for (std::size_t bar = 0; bar < bars; ++bar) {
        report.equity_curve.push_back(equity *= 1.0 + step(random));
        if (bar % 100 != 30 && bar % 100 != 50) continue;
        const Side side = bar % 100 == 30 ? Side::buy : Side::sell;
        report.fills.push_back({bar, {Symbol("BTC"), side, 1.0, equity, OrderKind::market, {bar}, 0.0, 1.0}});
    }
    return report;
}

// Runs that are all different: a processor learns the branches of those it has seen.
struct Runs {
    std::vector<RunReport> reports;
    std::vector<std::vector<double>> returns;
    std::size_t next = 0;

    explicit Runs(std::size_t count) {
        for (std::size_t seed = 0; seed < count; ++seed) {
            reports.push_back(random_run(10'000, seed));
            returns.push_back(per_bar_returns(reports.back().equity_curve, 1000.0));
        }
    }
    void each(std::size_t count, auto work) {
        for (std::size_t i = 0; i < count; ++i) work(next = (next + 1) % reports.size());
    }
};

const Comparisons metrics([] {
    Runs runs(1000);
    compare(
        "document of 10,000 bars: against a sort", 1.0, 40,
        [&] { runs.each(40, [&](std::size_t i) { keep(metrics_of(runs.reports[i], kYear)); }); },
        [&] {
            runs.each(40, [&](std::size_t i) {
                std::vector<double> sorted = runs.returns[i];
                std::ranges::sort(sorted);
                keep(sorted);
            });
        });

    RunFacts facts;
    const Metric sharpe = "risk_adjusted.sharpe";
    compare(
        "ranking value: a Sharpe ratio against a document", 0.25, 40,
        [&] {
            runs.each(40, [&](std::size_t i) {
                facts.turn_to(whole_run(runs.reports[i]), kYear);
                keep(sharpe.row().value(facts));
            });
        },
        [&] { runs.each(40, [&](std::size_t i) { keep(metrics_of(runs.reports[i], kYear)); }); });

    const RunReport long_run = random_run(100'000, 1);
    compare(
        "rolling window: 100,000 bars against 10,000", 1.5, 99'000,
        [&] { keep(rolling_metrics(long_run, 1000, kYear, never)); },
        [&] {
            runs.each(11, [&](std::size_t i) { keep(rolling_metrics(runs.reports[i], 1000, kYear, never)); });
        });

    if (std::thread::hardware_concurrency() < 8) return;
    const MonteCarloConfig paths = {.permutations = 1000,
                                    .scheme = RandomBlocks{10},
                                    .seed = 1,
                                    .ci_level = 0.95,
                                    .reruns = false,
                                    .metrics = {}};
    compare_by_clock(
        "1,000 paths: against documents in a row", 0.6, 1000,
        [&] { keep(run_montecarlo(runs.reports[0], {}, kYear, paths, {}, never)); },
        [&] { runs.each(1000, [&](std::size_t i) { keep(metrics_of(runs.reports[i], kYear)); }); });
});

}  // namespace
}  // namespace torvex::bench
