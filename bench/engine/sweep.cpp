// Sweeps against their runs alone, on one core and on all.
#include "sweep/sweep.h"

#include <algorithm>

#include "ratio.h"
#include "spec/document/yaml.h"
#include "sweep/range.h"
#include "sweep/walk_forward.h"

namespace torvex::bench {
namespace {

const std::atomic<bool> never = false;
const RankBy by_sharpe{"risk_adjusted.sharpe"};

std::vector<Snapshot> bars(std::size_t count) {
    std::vector<Snapshot> bars(count);
    for (std::size_t i = 0; i < count; ++i) {
        const double price = prices()[i];
        bars[i].push(Symbol("BTC"), {}, {Candle{price, price + 0.1, price - 0.1, price, 1.0}, {}, {}});
    }
    return bars;
}

Trials trials(const std::vector<Snapshot>& bars, std::size_t points) {
    const Json document = *parse_yaml(
        "{root: BTC, long: {enter: !gt {lhs: !sma {period: !param FAST}, rhs: !ema {period: !param SLOW}}, "
        "exit: !lt {lhs: !sma {period: !param FAST}, rhs: !ema {period: !param SLOW}}}}",
        "bench");
    const Json::List slow = *range_values("21..40");
    const Params axes = {{"FAST", fill("1..{}", points / slow.size())}, {"SLOW", slow}};
    return {document, DocumentKind::single, Grid({*Subgrid::of(axes)}), {{"", Market(bars)}}};
}

void on_all_cores(const char* name, std::size_t count, std::size_t points) {
    const std::vector<Snapshot> market = bars(count);
    const Trials all = trials(market, points);
    Trials one = all;
    one.most_threads = 1;
    compare_by_clock(
        name, kOnAllCores, points,
        [&] {
            keep(sweep(all, {{}, by_sharpe}, never));
        },
        [&] {
            keep(sweep(one, {{}, by_sharpe}, never));
        });
}

const Comparisons sweeps([] {
    on_all_cores("5,000 bars swept on all cores, against one", 5000, 400);
    on_all_cores("200 bars swept on all cores, against one", 200, 8000);

    const std::vector<Snapshot> market = bars(5000);
    Trials one = trials(market, 40);
    one.most_threads = 1;
    compare(
        "a sweep, against its runs and their documents", 1.1, one.grid.size(),
        [&] {
            keep(sweep(one, {{}, by_sharpe}, never));
        },
        [&] {
            for (std::size_t point = 0; point < one.grid.size(); ++point) {
                const StrategyDocument document =
                    *StrategyDocument::read(one.document, one.kind, one.grid.params(point));
                keep(metrics_of(*run_document(document, one.members[0].market, {}, never), {}));
            }
        });
    one.grid = trials(market, 200).grid;
    compare(
        "a walk-forward, against a sweep", 1.3, one.grid.size(),
        [&] {
            keep(walk_forward(one, by_sharpe, {500, 100, 10}, never));
        },
        [&] {
            keep(sweep(one, {{}, by_sharpe}, never));
        });
});

const Comparisons rankings([] {
    const Grid grid({*Subgrid::of({{"A", "1..320"}, {"B", "1..320"}})});
    Scores scores(grid.size(), {{100, {}}});
    for (std::size_t point = 0; point < grid.size(); ++point) scores.of(point, 0)[0] = prices()[point];
    RankBy by = by_sharpe;
    by.smoothing = Smoothing{*Kernel::parse("gaussian:50")};
    compare(
        "ranking 100,000 points by 300 x 300 others", 3.0, grid.size(),
        [&] {
            const Ranking ranking = *rank(grid, scores, by, nullptr);
            keep(plateau_size(grid, ranking.smoothed, by.better(), {}));
            keep(best_first(ranking.keys, by.better()));
        },
        [] {
            std::vector<double> million = prices();
            std::ranges::sort(million);
            keep(million);
        });
});

}  // namespace
}  // namespace torvex::bench
