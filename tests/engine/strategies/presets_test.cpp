#include "strategies/presets.h"

#include "rules.h"
#include "runtime/leaves/pick.h"

namespace torvex {
namespace {

struct Trades {
    const char* name;
    Result<SingleAsset> strategy;
    const char* fills;
};

TEST(Presets, TradeTheirOwnSymbolAlone) {
    const Trades cases[] = {
        {"buy_and_hold", buy_and_hold(btc), "1: buy 76.923077 BTC at 13, market 0"},
        {"ma_crossover", ma_crossover(btc, 2, 3),
         "7: buy 76.923077 BTC at 13, market 0; 11: sell 153.846154 BTC at 11, market 1; 15: buy 130.177515 BTC at 13, "
         "market 2; 19: sell 106.508876 BTC at 11, market 3; 23: buy 90.122895 BTC at 13, market 4; 27: sell 73.736914 "
         "BTC at 11, market 5; 31: buy 62.392773 BTC at 13, market 6"},
        {"rsi_reversal", rsi_reversal(btc, 3, 30, 50),
         "28: buy 100 BTC at 10, market 0; 31: sell 100 BTC at 13, market 1"},
        {"donchian_breakout", donchian_breakout(btc, 3),
         "4: sell 100 BTC at 10, market 0; 7: buy 153.846154 BTC at 13, market 1; 11: sell 107.692308 BTC at 11, market "
         "2; 15: buy 91.12426 BTC at 13, market 3; 19: sell 74.556213 BTC at 11, market 4; 23: buy 63.086026 BTC at 13, "
         "market 5; 27: sell 51.61584 BTC at 11, market 6; 31: buy 43.674941 BTC at 13, market 7"},
        {"keltner_breakout", keltner_breakout(btc, 3, 3, 0.5),
         "21: sell 90.909091 BTC at 11, market 0; 23: buy 153.846154 BTC at 13, market 1; 27: sell 125.874126 BTC at 11, "
         "market 2; 31: buy 106.508876 BTC at 13, market 3"},
    };
    std::vector<double> wave;  // from 14 to 10 and back
    for (int i = 0; i < 32; ++i) wave.push_back(10 + std::abs(i % 8 - 4));
    std::vector<Snapshot> bars = bars_of(btc, wave);
    for (std::size_t i = 0; i < bars.size(); ++i) bars[i].push(eth, {}, {flat(100.0 + i % 3), {}, {}});
    for (const auto& [name, strategy, fills] : cases) {
        PaperWallet account(1000);
        EXPECT_EQ(told(run(*strategy->clone(), bars, account)), fills) << name;
    }
}

// Signals and the wait for stable ones go by the days, whatever else the run has of the symbol.
TEST(Presets, TradeDailyBarsBesideHourlyOnes) {
    const auto days_of_trades = [](std::size_t hours) {
        std::vector<Snapshot> bars;
        for (int day = 0; day < 32; ++day) {
            const Candle candle = flat(10 + std::abs(day % 8 - 4));
            for (std::size_t hour = 1; hour <= hours; ++hour) {
                Snapshot& bar = bars.emplace_back();
                if (hours > 1) bar.push(btc, StreamId("1h"), {candle, {}, {}});
                if (hour == hours) bar.push(btc, StreamId("1d"), {candle, {}, {}});
            }
        }
        PaperWallet account(1000);
        const Chain<Snapshot, Atom> daily = Pick::matching({btc, StreamId("1d")});
        std::string days;
        for (const BarFill& trade : run(*ma_crossover({btc, daily}, 2, 3)->clone(), bars, account).fills) {
            days += fill("{} on {}, ", trade.fill.side == Side::buy ? "buy" : "sell", trade.bar / hours);
        }
        return days;
    };
    EXPECT_EQ(days_of_trades(4), days_of_trades(1));
    EXPECT_NE(days_of_trades(1), "");
}

TEST(Presets, RefuseAPeriodOfNothing) {
    EXPECT_EQ(ma_crossover(btc, 0, 0).error().text(), "fast must be greater than 0");
    EXPECT_EQ(ma_crossover(btc, 5, 0).error().text(), "slow must be greater than 0");
    EXPECT_EQ(rsi_reversal(btc, 0, 30, 50).error().text(), "period must be greater than 0");
    EXPECT_EQ(donchian_breakout(btc, 0).error().text(), "period must be greater than 0");
    EXPECT_EQ(keltner_breakout(btc, 3, 0, 2).error().text(), "atr_period must be greater than 0");
}

}  // namespace
}  // namespace torvex
