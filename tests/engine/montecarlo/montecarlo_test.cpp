#include "montecarlo/montecarlo.h"

#include "../metrics/runs.h"
#include "metrics/returns.h"
#include "reals.h"

namespace torvex {
namespace {

// From a plain implementation of the generator; more than half of these draws need a second one.
TEST(ChaCha8, DrawsBelowLargeBounds) {
    ChaCha8 random(7);
    for (const std::uint64_t expected : {173498643491, 184706257710, 774359791941}) {
        EXPECT_EQ(random.below(std::uint64_t{1} << 40), expected);
    }
    for (const std::uint64_t expected : {6703005354132708725, 5545635588479905223, 3314551271235321620,
                                         7833316323856188739, 3361588186576311400}) {
        EXPECT_EQ(random.below((std::uint64_t{1} << 63) + 5), expected);
    }
}

MonteCarloConfig paths(std::uint64_t permutations, std::vector<std::string> metrics = {}) {
    return {permutations, RandomBlocks{10}, 5, 0.9, false, std::move(metrics)};
}

MonteCarlo run(const RunReport& report, const MonteCarloConfig& config, const Rerun& rerun = {}) {
    return run_montecarlo(report, {}, year, config, rerun, never);
}

TEST(MonteCarlo, JudgesPathsThatAnyoneCanRebuild) {
    const RunReport report = random_run(200, 1);
    const MonteCarlo result = run(report, paths(40, {"sharpe", "drawdown.max"}));

    const std::vector<double> returns = per_bar_returns(report.equity_curve, report.initial_equity);
    Resampler resampler(200, RandomBlocks{10}, 5);
    std::vector<double> deepest;
    for (const std::vector<MaybeReal>& row : result.samples[0].rows) {
        RunReport path;
        path.initial_equity = report.initial_equity;
        double equity = report.initial_equity;
        resampler.draw([&](std::uint64_t bar) { path.equity_curve.push_back(equity *= 1 + returns[bar]); });
        const Metrics metrics = metrics_of(path, year);
        EXPECT_EQ(row[0], metrics["risk_adjusted.sharpe"]);
        EXPECT_EQ(row[1], metrics["drawdown.max"]);
        deepest.push_back(*row[1]);
    }
    ASSERT_EQ(deepest.size(), 40);
    std::ranges::sort(deepest);
    const MetricSignificance& drawdown = result.metrics[1];
    EXPECT_EQ(*drawdown.observed, *metrics_of(report, year)["drawdown.max"]);
    EXPECT_NEAR(*drawdown.ci_lower, deepest[1] * 0.05 + deepest[2] * 0.95, 1e-12);
    EXPECT_NEAR(*drawdown.ci_upper, deepest[37] * 0.95 + deepest[38] * 0.05, 1e-12);
    EXPECT_FALSE(drawdown.p_value_rerun);
}

TEST(MonteCarlo, TellsNothingOfTradesThatPathsDoNotHave) {
    const MetricSignificance trades = run(random_run(200, 1), paths(10, {"trades.total"})).metrics[0];
    EXPECT_GT(*trades.observed, 10);
    EXPECT_FALSE(trades.ci_lower || trades.ci_upper || trades.std_error);
}

TEST(MonteCarlo, OfAFlatRunIsSure) {
    RunReport flat;
    flat.equity_curve.assign(50, 100);
    flat.initial_equity = 100;
    const MetricSignificance total = run(flat, paths(10, {"total_pct"})).metrics[0];
    EXPECT_EQ(*total.ci_lower, 0);
    EXPECT_EQ(*total.std_error, 0);
}

// A strategy that earns more the later the first bar of its market comes from, but for a rounding.
TEST(MonteCarlo, CountsHowOftenChanceDoesAsWell) {
    RunReport report;
    report.equity_curve.assign(9, 104);
    report.initial_equity = 100;
    std::mutex mutex;
    std::vector<std::uint64_t> firsts;
    const Rerun rerun = [&](BarSource& bars) {
        const std::lock_guard lock(mutex);
        const double first = bars.next().now().entries()[0].atom.candle->volume;
        firsts.push_back(static_cast<std::uint64_t>(first));
        RunReport run = report;
        run.equity_curve.back() = first == 0 ? std::nan("") : std::nextafter(100 + first, 0);  // no value, once
        return run;
    };
    std::vector<Snapshot> market;
    for (const double bar : {0, 1, 2, 3, 4, 5, 6, 7, 8}) {
        market.push_back(Snapshot::of_atom({.candle = Candle{1, 1, 1, 1, bar}, .overlays = {}, .time = {}}));
    }
    MonteCarloConfig config = paths(200, {"returns.total", "returns.var_95"});
    config.reruns = true;
    const MonteCarlo result = run_montecarlo(report, market, year, config, rerun, never);
    const auto runs = 200 - std::ranges::count(firsts, 0);
    const auto as_good = std::ranges::count_if(firsts, [](std::uint64_t first) { return first >= 4; });
    EXPECT_LT(runs, 200);
    EXPECT_EQ(*result.metrics[0].p_value_rerun,
              static_cast<double>(as_good + 1) / static_cast<double>(runs + 1));

    const Json document = save(result);
    EXPECT_EQ(document["scheme"], "stationary(mean_block=10)");
    EXPECT_EQ((*document["samples"]["sets"].list())[1]["estimator"], "null_rerun");
    EXPECT_EQ(*document["metrics"].list()->front()["p_value_rerun"].real(), *result.metrics[0].p_value_rerun);
}

TEST(MonteCarlo, RefusesWhatItCannotDoBeforeItDrawsAnything) {
    const RunReport report = random_run(100, 1);
    EXPECT_EQ(paths(10, {"sharpe", "sharp"}).check().error().text(),
              "unknown metric `sharp` (see `metrics.yml` for available names)");
    EXPECT_THROW((void)paths(std::uint64_t{1} << 60).check(), std::bad_alloc);
    EXPECT_TRUE(paths(10, {"sharpe"}).check() && paths(0).check());
    EXPECT_EQ(run(report, paths(0)).metrics.size(), 6);
    const std::atomic<bool> stop = true;
    EXPECT_THROW((void)run_montecarlo(report, {}, year, paths(10), {}, stop), Stopped);
}

TEST(Samples, HavePercentilesAndADeviation) {
    EXPECT_NEAR(*percentile({1, 4, 3, nan, 2}, 0.025), 1.075, 1e-12);
    EXPECT_EQ(*percentile({1, 2, 3, 4}, 2), 4);
    EXPECT_FALSE(percentile({nan}, 0.5) || percentile({1}, nan));
    EXPECT_EQ(*std_dev({1, infinity, 2}), std::sqrt(0.5));
    EXPECT_FALSE(std_dev({1, nan}));
}

}  // namespace
}  // namespace torvex
