#include "metrics/metrics.h"

#include "reals.h"
#include "runs.h"

namespace torvex {
namespace {

TEST(MetricNames, AreKeysOrNamesThatOneSectionHas) {
    const auto found = [](std::string_view name) {
        const Result<Metric> metric = find_metric(name);
        return metric ? std::string(metric->row().key) : metric.error().text();
    };
    EXPECT_EQ(found("sharpe"), "risk_adjusted.sharpe");
    EXPECT_EQ(found("trades.total"), "trades.total");
    EXPECT_EQ(found("total"),
              "metric `total` is ambiguous (2 matches: returns.total, trades.total). Use a dotted path.");
    for (const char* name : {"Sharpe", "risk_adjusted.", "", "montecarlo.seed"}) {
        EXPECT_EQ(found(name), fill("unknown metric `{}` (see `metrics.yml` for available names)", name));
    }
}

TEST(Trades, AddUpToWhatTheAccountEarned) {
    for (unsigned seed = 0; seed < 30; ++seed) {
        const RunReport report = random_run(300, seed);
        const Blotter blotter(report.fills);
        double earned = 0.0, units = 0.0, traded = 0.0;
        for (const Trade& trade : blotter.trades) earned += trade.pnl, units += trade.units;
        for (const BarFill& fill : report.fills) traded += fill.fill.units;
        EXPECT_GT(blotter.trades.size(), 30);
        EXPECT_NEAR(earned, report.equity_curve.back() - report.initial_equity, 1e-6) << seed;
        EXPECT_NEAR(2 * units, traded, 1e-6) << "what was opened was closed";
    }
}

TEST(Metrics, OfSeveralRunsHaveAMeanAndADeviation) {
    const double one[] = {5}, two[] = {1, 3};
    EXPECT_EQ(mean_std(two)->mean, 2);
    EXPECT_EQ(mean_std(two)->std, 1);
    EXPECT_EQ(mean_std(one)->std, 0);
    EXPECT_FALSE(mean_std({}));
}

// One object judges parts of several runs, and asks for any metric first.
TEST(RunFacts, GiveEachMetricOfTheDocumentAlone) {
    RunFacts facts;
    for (unsigned seed = 0; seed < 20; ++seed) {
        const RunReport report = random_run(20 + 10 * (seed % 3), seed);
        Slicer slicer(report);
        for (const std::uint64_t start : {0, 5, 10}) {
            const RunSlice slice = slicer.cut(start, start + 10);
            const Metrics document = metrics_of(slice, year);
            facts.turn_to(slice, year);
            for (std::size_t i = 0; i < kMetrics.size(); ++i) {
                const Metric metric((i * 31 + seed) % kMetrics.size());
                EXPECT_EQ(metric.row().value(facts), document[metric]) << metric.row().key;
            }
        }
    }
}

TEST(Costs, AreToldWhereATwinWithoutThemIsKnown) {
    const RunReport paid{.equity_curve = {100, 150}, .initial_equity = 100};
    const RunReport twin{.equity_curve = {110, 162}, .initial_equity = 100};
    RunSlice run = whole_run(paid);
    EXPECT_FALSE(save(metrics_of(run, year)).object()->contains("costs"));
    run.costs = {.commission = 3, .slippage = 7, .total_without = whole_run(twin).total_return()};
    const Metrics metrics = metrics_of(run, year);
    EXPECT_EQ(*metrics["costs.total_commission"], 3);
    EXPECT_EQ(*metrics["costs.total_slippage_cost"], 7);
    EXPECT_NEAR(*metrics["costs.cost_drag_pct"], 12, 1e-12);
}

}  // namespace
}  // namespace torvex
