#include <random>

#include "every_indicator.h"
#include "indicators/ema.h"
#include "indicators/hma.h"
#include "indicators/log_exp.h"
#include "indicators/macd.h"
#include "indicators/rma.h"
#include "indicators/sma.h"

namespace torvex {
namespace {

const IndicatorRow averages[] = {
    {"sma", [] { return over(Sma(5), close()); }},
    {"wma", [] { return over(Wma(5), close()); }},
    {"ema", [] { return over(Ema(5), close()); }},
    {"rma", [] { return over(Rma(5), close()); }},
    {"hma", [] { return over(Hma(9), close()); }},
    {"hma_of_ema", [] { return over(Hma(4), over(Ema(5), close())); }},
    {"macd", [] { return over(Macd(3, 6, 4), close()); }},
    {"log", [] { return over(Log(10.0), close()); }},
    {"exp", [] { return over(Exp(1.01), close()); }},
};
INSTANTIATE_TEST_SUITE_P(Averages, EveryIndicator, testing::ValuesIn(averages), row_name);

const std::vector<double> prices = {10, 11.5, 9.25, 12, 15.5, 14, 13.75, 18, 17.25, 16.5, 19, 21.75};

void expect_near(const std::vector<double>& values, const std::vector<double>& expected) {
    ASSERT_EQ(values.size(), expected.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (std::isnan(expected[i])) {
            EXPECT_TRUE(std::isnan(values[i])) << "at " << i;
        } else {
            EXPECT_NEAR(values[i], expected[i], 1e-12) << "at " << i;
        }
    }
}

// The expected values come from pandas: rolling and ewm means.
TEST(Averages, AgreeWithPandas) {
    expect_near(values_over(Sma(3), prices),
                {none, none, 10.25, 10.916666666666666, 12.25, 13.833333333333334, 14.416666666666666, 15.25,
                 16.333333333333332, 17.25, 17.583333333333332, 19.083333333333332});
    expect_near(values_over(Wma(4), prices),
                {none, none, none, 10.875, 12.8, 13.575, 14.0, 15.675, 16.45, 16.75, 17.8, 19.425});
    expect_near(values_over(Ema(3), prices), {10.0, 10.75, 10.0, 11.0, 13.25, 13.625, 13.6875, 15.84375,
                                              16.546875, 16.5234375, 17.76171875, 19.755859375});
    expect_near(
        values_over(Rma(3), prices),
        {none, none, 10.25, 10.833333333333332, 12.388888888888888, 12.925925925925926, 13.200617283950617,
         14.800411522633745, 15.616941015089164, 15.911294010059443, 16.940862673372962, 18.543908448915307});
    expect_near(values_over(Hma(5), prices),
                {none, none, none, none, none, 15.95, 14.622222222222225, 16.566666666666663,
                 18.477777777777778, 17.622222222222224, 18.233333333333334, 21.31111111111111});
}

TEST(Macd, AgreesWithPandas) {
    auto macd = over(Macd(3, 6, 4), Chain<double, double>(Identity<double>()));
    Lines last{};
    for (const double price : prices) last = *macd->update(price);
    EXPECT_NEAR(last[0], 1.721339384694076, 1e-12);
    EXPECT_NEAR(last[1], 1.370148268155194, 1e-12);
    EXPECT_NEAR(last[2], 0.35119111653888213, 1e-12);
}

TEST(Averages, SayWhenTheyAreReady) {
    const Chain<double, double> number = Identity<double>(), lagging = over(Sma(3), number);
    const struct {
        Chain<double, double> chain;
        std::uint64_t warm_up, unstable;
    } cases[] = {
        {over(Wma(10), lagging), 12, 0}, {over(Ema(14), number), 1, 49},  {over(Rma(14), number), 14, 94},
        {over(Rma(1), number), 1, 0},    {over(Hma(10), lagging), 14, 0}, {over(Hma(21), number), 25, 0},
        {over(Hma(1), number), 1, 0},    {over(Log(), lagging), 3, 0},
    };
    for (const auto& [chain, warm_up, unstable] : cases) {
        EXPECT_EQ(chain->readiness().warm_up_bars, warm_up);
        EXPECT_EQ(chain->readiness().unstable_bars, unstable);
    }
    EXPECT_EQ(over(Macd(12, 26, 9), number)->readiness().unstable_bars, 121u);
}

// What rounding has left in the sums would make a quiet bar busier than the quiet bars before it.
TEST(Averages, AreZeroWhereNothingIsTraded) {
    const Chain<double, double> volume = Identity<double>();
    for (const Chain<double, double>& built :
         {over(Sma(5), volume), over(Wma(5), volume), over(Hma(5), volume)}) {
        Chain<double, double> average = built, resumed = built;
        for (int i = 0; i < 1000; ++i) average->update(i % 7 * 1e5 + 0.1);
        for (int i = 0; i < 3; ++i) average->update(0.0);
        ASSERT_TRUE(resumed->load_state(average->save_state()));
        for (int i = 0; i < 3; ++i) average->update(0.0), resumed->update(0.0);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(average->update(-0.0), resumed->update(0.0));
        }
        EXPECT_EQ(average->value(), 0.0);
    }
}

// After a year of minutes the roundings of a weighted sum would hold a quiet price above its own average, or below it.
TEST(Averages, AreThePriceWhereItStandsStill) {
    for (const auto& built : {over(Wma(10), Chain<double, double>(Identity<double>())),
                              over(Hma(9), Chain<double, double>(Identity<double>()))}) {
        Chain<double, double> average = built;
        std::mt19937 random(1);
        double price = 0.1;
        for (int i = 0; i < 20'000; ++i) {
            const bool is_quiet = i % 100 >= 60;
            if (!is_quiet) price = 0.1 + 1e-4 * static_cast<double>(random() % 50);
            const MaybeReal value = average->update(price);
            if (i % 100 >= 75) {
                ASSERT_EQ(value, price) << "at " << i;
            }
        }
        Chain<double, double> resumed = built;
        ASSERT_TRUE(resumed->load_state(average->save_state()));
        for (const double next : {price, price, 0.3, 0.2})
            EXPECT_EQ(resumed->update(next), average->update(next));
    }
}

TEST(Averages, ABadSampleCostsOnlyTheBarsThatHoldIt) {
    for (const double bad : {nan, infinity}) {
        std::vector<double> series = prices;
        series[2] = bad;
        const auto wma = values_over(Wma(3), series), hma = values_over(Hma(4), series);
        for (std::size_t i = 2; i < 5; ++i) EXPECT_FALSE(std::isfinite(wma[i])) << "at " << i;
        EXPECT_EQ(wma[5], (12 + 2 * 15.5 + 3 * 14) / 6);
        EXPECT_NEAR(hma[11], values_over(Hma(4), prices)[11], 1e-12);

        // A recursive average goes on as if the sample had not been.
        std::vector<double> without = prices;
        without.erase(without.begin() + 2);
        EXPECT_FALSE(std::isfinite(values_over(Ema(3), series)[2]));
        EXPECT_EQ(values_over(Ema(3), series).back(), values_over(Ema(3), without).back());
        EXPECT_EQ(values_over(Rma(3), series).back(), values_over(Rma(3), without).back());
    }
}

TEST(Averages, ContinueFromAStateThatHeldABadSample) {
    const Chain<double, double> number = Identity<double>();
    auto wma = over(Wma(2), number);
    ASSERT_TRUE(wma->load_state(
        *parse_json(R"({"state":{"period":2,"window":[1.0,4.0],"sum":null,"weighted":null},"value":null})")));
    EXPECT_EQ(wma->update(7.0), (4.0 + 2 * 7.0) / 3);

    auto rma = over(Rma(2), number);
    for (const char* lost : {R"({"state":{"period":2,"seen":1,"sum":null,"value":null}})",
                             R"({"state":{"period":2,"seen":2,"sum":3.0,"value":null}})"}) {
        ASSERT_TRUE(rma->load_state(*parse_json(lost)));
        EXPECT_FALSE(rma->update(1.0));
        EXPECT_EQ(rma->update(2.0), 1.5);
    }
}

TEST(Wma, TakesInNoRoundingErrorsBarByBar) {
    auto wma = over(Wma(3), Chain<double, double>(Identity<double>()));
    std::mt19937 random(1);
    double oldest = 0.0, middle = 0.0, newest = 0.0;
    for (int i = 0; i < 200'000; ++i) {
        oldest = std::exchange(middle, newest);
        newest = 1000.0 + static_cast<double>(random() % 1000) / 7.0;
        const MaybeReal value = wma->update(newest);
        if (i > 1) {
            ASSERT_NEAR(*value, (oldest + 2 * middle + 3 * newest) / 6, 1e-12) << "at " << i;
        }
    }
}

TEST(Hma, RunsItsSourceOnceAndSavesItInBothAverages) {
    const Chain<double, double> number = Identity<double>();
    auto hma = over(Hma(10), over(Ema(3), number));
    hma->update(1.0);
    const Json saved = hma->save_state();
    EXPECT_EQ(saved["half"]["source"]["value"], Json(1.0));
    EXPECT_EQ(saved["half"],
              *parse_json(R"({"source":{"source":null,"state":{"alpha":0.5,"value":1.0},"value":1.0},
        "state":{"period":5,"window":[1.0],"sum":1.0,"weighted":1.0},"value":null})"));
    EXPECT_EQ(saved["full"]["source"], saved["half"]["source"]);

    const auto refusal = [&](std::size_t period) {
        return over(Hma(period), over(Ema(3), number))->load_state(saved).error().text();
    };
    EXPECT_TRUE(refusal(12).starts_with("field `half` > field `state`: state was saved at period 5 but"));
    EXPECT_TRUE(refusal(11).starts_with("field `full` > field `state`: state was saved at period 10 but"));
}

TEST(LogExp, GiveNothingWhereThereIsNoResult) {
    expect_near(values_over(Log(2.0), {8, 0, -1, none, 0.5}), {3, none, none, none, -1});
    EXPECT_EQ(values_over(Log(10.0), {1000})[0], 2.9999999999999996);  // ln 1000 / ln 10
    EXPECT_EQ(values_over(Log(), {std::numbers::e})[0], 1.0);
    expect_near(values_over(Exp(), {1, 710, -1000, none}), {std::numbers::e, none, 0, none});
    EXPECT_EQ(values_over(Exp(2.0), {10})[0], 1024.0);
}

TEST(LogExp, BelongToOneBase) {
    auto log = over(Log(10.0), Chain<double, double>(Identity<double>()));
    EXPECT_TRUE(log->load_state(*parse_json(R"({"base":10.0})")));
    EXPECT_TRUE(log->load_state(*parse_json(R"({"base":10})"))
                    .error()
                    .text()
                    .starts_with("field `base`: state was saved with 10 but this run is configured with 10.0"));
    for (const double base : {0.0, 1.0, -2.0, nan, infinity}) EXPECT_FALSE(is_base(base));
}

}  // namespace
}  // namespace torvex
