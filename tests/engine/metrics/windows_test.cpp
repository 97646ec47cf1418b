#include "metrics/windows.h"

#include "metrics/run_slice.h"
#include "runs.h"

namespace torvex {
namespace {

std::string bars_of(const std::vector<WindowMetrics>& windows) {
    std::vector<std::string> texts;
    for (const WindowMetrics& window : windows)
        texts.push_back(fill("{}-{}", window.start_bar, window.end_bar));
    return joined(texts, " ");
}

TEST(Windows, FollowOneAnotherOrStartOnEachBar) {
    const RunReport report = random_run(10, 1);
    EXPECT_EQ(bars_of(windowed_metrics(report, 4, year, never)), "0-3 4-7 8-9");
    EXPECT_EQ(bars_of(rolling_metrics(report, 4, year, never)), "0-3 1-4 2-5 3-6 4-7 5-8 6-9");
    EXPECT_EQ(bars_of(windowed_metrics(report, 11, year, never)), "0-9");
    EXPECT_EQ(bars_of(rolling_metrics(report, 11, year, never)), "");
    EXPECT_EQ(bars_of(windowed_metrics(RunReport{}, 4, year, never)), "");
    EXPECT_EQ(save(windowed_metrics(report, 10, year, never)[0].metrics), save(metrics_of(report, year)));
}

// Cutting a run in pieces neither loses trades nor makes any up, whatever is open at the cuts.
TEST(Windows, TogetherTellWhatTheRunDoes) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        const RunReport report = random_run(400, seed);
        const Metrics whole = metrics_of(report, year);
        double trades = 0, earned = 0, exposed = 0;
        for (const auto& [metrics, start, end] : windowed_metrics(report, 7, year, never)) {
            trades += *metrics["trades.total"];
            if (metrics["trades.expectancy"])
                earned += *metrics["trades.expectancy"] * *metrics["trades.total"];
            exposed += *metrics["trades.exposure_pct"] * static_cast<double>(end + 1 - start);
        }
        EXPECT_EQ(trades, *whole["trades.total"]);
        EXPECT_NEAR(earned, *whole["trades.expectancy"] * *whole["trades.total"], 1e-6);
        EXPECT_NEAR(exposed, *whole["trades.exposure_pct"] * 400, 1e-6);
    }
}

TEST(Windows, CountPositionsAsOpenedOnTheirFirstBar) {
    RunReport report;
    report.equity_curve = {100, 101, 102, 103, 104, 105};
    report.initial_equity = 100;
    const auto add = [&](std::uint64_t bar, Side side, double units, double price) {
        report.fills.push_back({bar, {Symbol("BTC"), side, units, price, OrderKind::market, {}, 0, units}});
    };
    add(0, Side::buy, 1, 100);
    add(1, Side::buy, 1, 110);
    add(4, Side::sell, 2, 115);
    const Metrics window = windowed_metrics(report, 3, year, never)[1].metrics;
    EXPECT_EQ(*window["trades.long_trades"], 1);
    EXPECT_EQ(*window["trades.expectancy"], 20);
    EXPECT_EQ(*window["trades.average_bars"], 1);
    EXPECT_NEAR(*window["trades.exposure_pct"], 100.0 / 3, 1e-9);

    // The same run, continued by another from bar 3 on.
    RunReport rest;
    rest.equity_curve = {103, 104, 105};
    rest.initial_equity = 102;
    rest.open_positions = {{Symbol("BTC"), 2, 105}};
    rest.fills = {{1, report.fills.back().fill}};
    EXPECT_EQ(save(metrics_of(rest, year)), save(window));
}

TEST(Windows, AreRuinedFromTheRuinOn) {
    RunReport report;
    report.equity_curve = {90, 80, 70, 60, 50, 40, 0, 0, 0, 0};
    report.initial_equity = 100;
    report.ruin_bar = 6;
    const auto ruin_bar = [&](std::uint64_t start, std::uint64_t end) {
        return metrics_of(Slicer(report).cut(start, end), year)["run.ruin_bar"];
    };
    EXPECT_FALSE(ruin_bar(0, 6));
    EXPECT_EQ(*ruin_bar(4, 8), 2);
    EXPECT_EQ(*ruin_bar(8, 10), 0);
    EXPECT_EQ(*metrics_of(Slicer(report).cut(8, 10), year)["returns.total"], 0);
}

TEST(Windows, AreTheSameWhicheverThreadComputesThem) {
    const RunReport report = random_run(500, 3);
    const std::vector<WindowMetrics> windows = rolling_metrics(report, 50, year, never);
    for (std::uint64_t start = 0; start < windows.size(); ++start) {
        EXPECT_EQ(save(windows[start].metrics), save(metrics_of(Slicer(report).cut(start, start + 50), year)));
    }
}

}  // namespace
}  // namespace torvex
