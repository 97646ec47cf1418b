// Runs of documents against what is left of them without accounts, orders, costs and reports: a plain loop over
// positions that are ready, and the Sharpe ratio of its equity.
#include <cmath>

#include "market.h"
#include "spec/document/yaml.h"
#include "sweep/sweep.h"

namespace torvex::bench {
namespace {

constexpr std::size_t kRunBars = 2500;
const std::atomic<bool> never = false;

// Holds shares of the equity in some symbols. They change every 25 bars.
double sharpe_by_hand(std::span<const std::vector<double>> closes, std::span<const double> shares) {
    std::vector<double> returns, units(closes.size());
    double cash = 1.0, before = 1.0, sum = 0.0, squares = 0.0;
    for (std::size_t bar = 0; bar < kRunBars; ++bar) {
        double equity = cash;
        for (std::size_t i = 0; i < units.size(); ++i) equity += units[i] * closes[i][bar];
        for (std::size_t i = 0; bar % 25 == 0 && i < units.size(); ++i) {
            const double wanted = shares[(bar / 25 + i) % shares.size()] * equity / closes[i][bar];
            cash -= (wanted - units[i]) * closes[i][bar];
            units[i] = wanted;
        }
        returns.push_back(equity / before - 1.0);
        sum += returns.back();
        before = equity;
    }
    const double mean = sum / kRunBars;
    for (const double r : returns) squares += (r - mean) * (r - mean);
    return mean / std::sqrt(squares / (kRunBars - 1));
}

struct Searched {
    const char* name;
    double limit;
    DocumentKind kind;
    std::size_t symbols;
    std::vector<double> shares;  // that the loop holds
    std::string document;
    Params axes;
};

void compare_with_loop(const Searched& run) {
    const std::vector<Snapshot> bars = market(kRunBars, run.symbols);
    std::vector<std::vector<double>> closes(run.symbols);
    for (const Snapshot& bar : bars) {
        for (std::size_t i = 0; i < run.symbols; ++i) closes[i].push_back(bar.bar_of(asset(i))->close);
    }
    Trials trials{
        *parse_yaml(run.document, "bench"), run.kind, Grid({*Subgrid::of(run.axes)}), {{"", Market(bars)}}};
    trials.most_threads = 1;
    const std::size_t points = trials.grid.size();
    compare(
        run.name, run.limit, points * kRunBars,
        [&] { keep(sweep(trials, {.named = {"risk_adjusted.sharpe"}}, never)); },
        [&] {
            for (std::size_t point = 0; point < points; ++point) keep(sharpe_by_hand(closes, run.shares));
        });
}

const Comparisons runs([] {
    using enum DocumentKind;
    const Params many = {{"FAST", "1..20"}, {"SLOW", "21..40"}}, one = {{"FAST", "20..20"}, {"SLOW", "40..40"}};
    const std::string averages = "{lhs: !sma {period: !param FAST}, rhs: !sma {period: !param SLOW}}";
    const std::string trend =
        "{root: ASSET0, long: {enter: !crosses_above " + averages + ", exit: !crosses_below " + averages;
    const std::string stop = ", stop_loss: !mul {lhs: peak, rhs: 0.99}";
    const std::string spread =
        "!zscore {source: !sub {lhs: !close {source: !pick {symbol: ASSET0}}, rhs: !close {source: !pick {symbol: "
        "ASSET1}}}, period: !param SLOW}";
    const std::string pair = "{left: ASSET0, right: ASSET1, enter: !lt {lhs: " + spread +
                             ", rhs: -1}, exit: !gt {lhs: " + spread + ", rhs: 0}}";
    const std::string best =
        "{selection: !top_bottom {longs: 10, shorts: 10}, score: !roc {period: !param SLOW}, sizing: 0.05, "
        "rebalance_on: !every 25}";
    std::string children;
    for (const char* symbol : {"ASSET0", "ASSET1", "ASSET2", "ASSET3", "ASSET4"}) {
        children += "{strategy: !ma_crossover {root: " + std::string(symbol) +
                    ", fast: !param FAST, slow: !param SLOW}}, ";
    }
    const std::vector<Searched> table = {
        {"a point of a search", 10, single, 1, {0, 1}, trend + "}}", many},
        {"a point with a stop", 19, single, 1, {0, 1}, trend + stop + "}}", many},
        {"a document of one symbol", 10, single, 1, {0, 1}, trend + "}}", one},
        {"a document of a pair", 22, pairs, 2, {0.5, -0.5}, pair, {{"SLOW", "40..40"}}},
        {"a document of a basket of 100", 42, basket, 100, {0.05, -0.05, 0, 0, 0}, best, {{"SLOW", "40..40"}}},
        {"a document of a portfolio of 5",
         110,
         portfolio,
         5,
         {0.2, -0.2},
         "{children: [" + children + "]}",
         one},
    };
    for (const Searched& run : table) compare_with_loop(run);
});

}  // namespace
}  // namespace torvex::bench
