#include "montecarlo/reordered_market.h"

#include <gtest/gtest.h>

#include "reals.h"

namespace torvex {
namespace {

const Symbol btc("BTC"), eth("ETH");
const StreamId hourly("1h"), daily("1d");

Atom bar_at(std::int64_t time, double close) {
    return {.candle = Candle{0.9 * close, 1.2 * close, 0.8 * close, close, static_cast<double>(time)},
            .overlays = {},
            .time = Timestamp{time}};
}

// Two streams of one symbol whose prices lie far apart, and a symbol that is missing now and then.
std::vector<Snapshot> market() {
    std::vector<Snapshot> bars;
    for (int bar = 0; bar < 12; ++bar) {
        Snapshot snapshot;
        snapshot.push(btc, daily, bar_at(bar - 3, 5.0 + bar % 3));  // which opened before
        snapshot.push(btc, hourly, bar_at(bar, 100.0 + bar * bar));
        if (bar % 4) snapshot.push(eth, hourly, bar_at(bar, bar == 6 ? nan : 1000.0 - bar));
        bars.push_back(std::move(snapshot));
    }
    return bars;
}

std::vector<Snapshot> reordered(const std::vector<Snapshot>& bars, const std::vector<std::uint64_t>& order) {
    const ReorderedMarket market(bars);
    ReorderedBars source(market, order);
    std::vector<Snapshot> made;
    for (BarsAhead bar = source.next(); !bar.empty(); bar = source.next()) made.push_back(bar.now());
    return made;
}

TEST(ReorderedMarket, IsTheSameInTheOrderThatItHad) {
    const std::vector<Snapshot> bars = market(), same = reordered(bars, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11});
    ASSERT_EQ(same.size(), bars.size());
    for (std::size_t bar = 0; bar < bars.size(); ++bar) {
        ASSERT_EQ(same[bar].size(), bars[bar].size());
        for (std::size_t i = 0; i < bars[bar].size(); ++i) {
            const Snapshot::Entry &made = same[bar].entries()[i], &entry = bars[bar].entries()[i];
            EXPECT_TRUE(made.symbol == entry.symbol && made.stream == entry.stream);
            EXPECT_EQ(std::isnan(made.atom.candle->close), std::isnan(entry.atom.candle->close));
            if (!std::isnan(entry.atom.candle->close)) {
                EXPECT_NEAR(made.atom.candle->close, entry.atom.candle->close, 1e-9);
                EXPECT_NEAR(made.atom.candle->high, entry.atom.candle->high, 1e-9);
            }
        }
    }
}

TEST(ReorderedMarket, KeepsTheReturnsAndTheShapesOfEachSeries) {
    const std::vector<Snapshot> bars = market();
    const std::vector<std::uint64_t> order = {7, 8, 9, 2, 3, 3, 6, 7, 0, 11, 1, 5};
    const std::vector<Snapshot> path = reordered(bars, order);
    const auto close = [](const Snapshot& bar, const StreamId& stream) {
        return bar.find({btc, stream})->candle->close;
    };
    for (std::size_t bar = 1; bar < path.size(); ++bar) {
        const std::uint64_t source = order[bar];
        for (const StreamId& stream : {hourly, daily}) {
            const double grown = source ? close(bars[source], stream) / close(bars[source - 1], stream) : 1.0;
            EXPECT_NEAR(close(path[bar], stream) / close(path[bar - 1], stream), grown, 1e-12);
        }
        const Atom& atom = *path[bar].find({btc, hourly});
        EXPECT_NEAR(atom.candle->open / atom.candle->close, 0.9, 1e-12);
        EXPECT_EQ(atom.candle->volume, static_cast<double>(source));
        EXPECT_EQ(atom.time, Timestamp{static_cast<std::int64_t>(bar)});
    }
    // A bar without a close doesn't end the path of its series.
    EXPECT_TRUE(std::isnan(path[6].atom_of(eth)->candle->close));
    EXPECT_GT(path[7].bar_of(eth)->close, 900);
    EXPECT_EQ(bars[7].bar_of(eth)->close, 993) << "the market is only lent";
}

}  // namespace
}  // namespace torvex
