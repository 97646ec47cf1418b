/*
 * Checks metrics such as Sharpe ratio and drawdown, taken over the last bars of a strategy that is
 * run in the shadow on the same snapshots. A metric is fed one bar at a time, or in slices, and
 * has a value once its window is full. The first tests compare values with numbers worked out by
 * hand. The later ones demand that saving, loading, copying and nesting leave the results as they
 * were, and that a state which doesn't fit is refused with the path to the faulty part.
 */
#include "strategies/trailing.h"

#include "rules.h"
#include "small_stack.h"
#include "strategies/presets.h"

namespace torvex {
namespace {

ShadowRun holding() { return ShadowRun(buy_and_hold(btc), btc); }

// Prices that a position bought on the second bar earns these returns with, from the third on.
std::vector<Snapshot> earning(const std::vector<double>& returns) {
    // The order given on the first bar fills on the second, so the price has to stand still
    // between them. A return of 0.1 gives 100, 100, 110.
    std::vector<double> prices{100, 100};
    for (const double earned : returns) prices.push_back(prices.back() * (1 + earned));
    return bars_of(btc, prices);
}

TEST(Trailing, MeasuresTheLastBars) {
    // The window of 3 must have dropped the 0.3. What remains has a mean of 0.00667 and a
    // deviation of 0.01528 when divided by 2, not 3; times the root of 252 that is the volatility
    // of 0.242487, and the mean over the deviation gives 6.928. The downside of the Sortino ratio
    // divides by the whole count: the root of 0.0001 / 3.
    const std::vector<double> returns{0.3, 0.01, -0.01, 0.02}, rising{0.1, 0.1, 0.1};
    const struct {
        const char* name;
        TrailingMetric metric;
        const std::vector<double>& returns;
        MaybeReal value;
    } cases[] = {
        {"sharpe", sharpe_of(holding(), 3, 252, 0), returns, 6.92820},
        {"sharpe over a rate", sharpe_of(holding(), 3, 252, 0.05), returns, 6.72201},
        {"sortino", sortino_of(holding(), 3, 252, 0), returns, 18.3303},
        {"sortino over a rate", sortino_of(holding(), 3, 252, 0.05), returns, 17.4388},
        {"volatility", volatility_of(holding(), 3, 252), returns, 0.242487},
        {"drawdown", max_drawdown_of(holding(), 3), returns, 0.01},
        {"calmar", calmar_of(holding(), 3, 12), returns, (std::pow(1.01 * 0.99 * 1.02, 4) - 1) / 0.01},
        {"sortino of what never falls", sortino_of(holding(), 3, 252, 0), rising, none},
        {"drawdown of what never falls", max_drawdown_of(holding(), 3), rising, 0.0},
        {"calmar of what never falls", calmar_of(holding(), 3, 252), rising, none},
        {"sharpe of one bar", sharpe_of(holding(), 1, 252, 0), rising, none},
        {"volatility of one bar", volatility_of(holding(), 1, 252), rising, 0.0},
        {"no year", sharpe_of(holding(), 3, 0, 0), returns, none},
    };
    for (const auto& [name, metric, returns, value] : cases) {
        // Just the value after the final bar is compared.
        MaybeReal last;
        for (const Snapshot& bar : earning(returns)) last = (*metric)->update(bar);
        // Presence is compared first, because a missing value and a true 0 would look the same to
        // the next check.
        ASSERT_EQ(last.has_value(), value.has_value()) << name;
        EXPECT_NEAR(last.value_or(0), value.value_or(0), std::fabs(value.value_or(0)) * 1e-5 + 1e-12) << name;
    }
}

TEST(Trailing, CountsTheBarsThatHaveEntries) {
    for (const TrailingMetric& made : {volatility_of(holding(), 3, 252), max_drawdown_of(holding(), 3)}) {
        const auto& metric = *made;
        EXPECT_EQ(metric->readiness().stable_bars(), 3u);
        const auto bars = earning({0.1});
        EXPECT_FALSE(metric->update(bars[0]));
        // A snapshot without entries neither fills the window nor changes the value, so the third
        // real bar is the one that completes the period of 3.
        EXPECT_FALSE(metric->update(Snapshot()));
        EXPECT_FALSE(metric->update(bars[1]));
        const MaybeReal value = metric->update(bars[2]);
        EXPECT_TRUE(value);
        EXPECT_EQ(metric->update(Snapshot()), value);
        // After a reset the same bars must lead to the same value, which shows that the strategy
        // inside starts over as well.
        metric->reset();
        EXPECT_FALSE(metric->value());
        for (const Snapshot& bar : bars) metric->update(bar);
        EXPECT_EQ(metric->value(), value);
    }
}

TEST(Trailing, TakesBarsWithoutASymbolForThoseOfItsStrategy) {
    // The two are copies with states of their own; were the state shared, the second would see the
    // prices twice.
    const auto named = *volatility_of(holding(), 2, 252), unnamed = named;
    for (const double price : {100.0, 100.0, 110.0, 105.0}) {
        const auto expected = named->update(quotes({{btc, price}}));
        EXPECT_EQ(unnamed->update(Snapshot::of_atom({flat(price), {}, {}})), expected);
    }
    // Two metrics without values would also have agreed, so the last one has to be a real number.
    EXPECT_GT(*named->value(), 0.0);
}

// However a series is fed, and whatever else reads the lines that the strategy reads.
TEST(Trailing, GoesOnWhereItWas) {
    std::vector<double> prices;
    for (int i = 0; i < 300; ++i) prices.push_back(100 + 10 * std::sin(i * 0.3) + i % 7);
    const std::vector<Snapshot> bars = bars_of(btc, prices);
    const SingleAsset strategy = *keltner_breakout(btc, 5, 5, 0.5);
    // The metrics must work on copies of the strategy. Its state is compared with this one at the
    // end.
    const Json untouched = strategy.save_state();

    for (const TrailingMetric& made :
         {sharpe_of(ShadowRun(strategy, btc), 20, 252, 0.01), calmar_of(ShadowRun(strategy, btc), 20, 252)}) {
        const Chain<Snapshot, double> fresh = *made;
        // One chain goes bar by bar and sets the expected values. The others take slices, go
        // through saved text, or are copied on the way.
        Chain<Snapshot, double> steady = fresh, sliced = fresh, resumed = fresh, copied = fresh;
        std::vector<MaybeReal> room(kSlice);
        std::size_t values = 0, fed = 0;
        for (std::size_t bar = 0; bar < bars.size(); ++bar) {
            const MaybeReal expected = steady->update(bars[bar]);
            values += expected.has_value();
            if (bar == fed) {
                // The slice is computed ahead, at bars 0, 50, 100 and so on, and its results are
                // then compared one by one as the loop gets there.
                sliced->update_slice(std::span(bars).subspan(fed, 50), room.data());
                fed += 50;
            }
            ASSERT_EQ(room[bar % 50], expected) << bar;
            ASSERT_EQ(resumed->update(bars[bar]), expected) << bar;
            ASSERT_EQ(copied->update(bars[bar]), expected) << bar;
            // This happens at bars 25, 65, 105 and so on, often in the middle of a slice and while
            // the strategy may hold a position. The state is written out as text and parsed again,
            // so numbers must survive that without loss.
            if (bar % 40 == 25) {
                const Json saved = *parse_json(resumed->save_state().write());
                resumed = fresh;
                ASSERT_TRUE(resumed->load_state(saved));
                copied = Chain<Snapshot, double>(copied);
                // The cells end with this block while the chain goes on, so it must not need them
                // afterwards.
                RunCells cells;
                copied->join_run(cells);
            }
        }
        EXPECT_GT(values, 200u);
    }
    EXPECT_EQ(strategy.save_state(), untouched);
}

// Each strategy is sized by how the one inside it does.
TEST(Trailing, OfStrategiesWithinStrategiesEndsBeforeTheStackDoes) {
    on_a_small_stack([] {
        Source size = constant_source(1);
        const auto nest = [&] {
            SingleAssetRules rules;
            rules.longs().enter = constant_signal(true);
            rules.sizing = size;
            // Where building throws, the assignment isn't completed and the size keeps the deepest
            // nest that could be built. The calls below then run through that nest on the same
            // small stack.
            size = *volatility_of(ShadowRun(SingleAsset(btc, std::move(rules), Joint<Book>()), btc), 2, 252);
        };
        EXPECT_THROW(for (int depth = 0; depth < 2000; ++depth) nest(), Stopped);
        EXPECT_FALSE(size->update(quotes({{btc, 100}})));
        const Source copy = size;
        EXPECT_TRUE(copy->load_state(size->save_state()));
        // The window has 2 bars: the first came with the loaded state, and this one completes it.
        EXPECT_TRUE(copy->update(quotes({{btc, 100}})));
    });
}

TEST(Trailing, KeepsTheNewestOfALongerWindow) {
    // Had the 9000 been kept, the drawdown would be 8500 / 9000, about 0.94, and not 0.5. Loading
    // alone gives no value; the next bar does.
    const auto metric = *max_drawdown_of(holding(), 2);
    ASSERT_TRUE(
        metric->load_state(*parse_json(R"({"equity":[9000,8000,1000,500],"engine":{"prev_equity":500}})")));
    EXPECT_FALSE(metric->value());
    EXPECT_EQ(metric->update(quotes({{btc, 100}})), 0.5);  // of 1000, 500 and the 1000 of an untouched account
}

TEST(Trailing, SaysWhatItCannotLoad) {
    // The text before a colon names the way down to the part that failed. An empty object is
    // accepted, so missing fields are no error.
    const std::pair<const char*, const char*> cases[] = {
        {"[1]", "trailing: expected a state object, got [1]"},
        {R"({"engine":[1]})", "engine > engine: expected a state object, got [1]"},
        {R"({"engine":{"strategy":[1]}})", "engine > strategy > single: expected a state object, got [1]"},
        {R"({"engine":{"wallet":1}})",
         "engine > wallet > wallet: invalid type: integer `1`, expected struct WalletSnapshot"},
        {R"({"engine":{"prev_equity":"x"}})",
         R"(engine > prev_equity: invalid type: string "x", expected f64)"},
        {R"({"stats":{"period":2,"window":[],"sum":0}})",
         "stats: state was saved at period 2 but this run is configured with period 3 — resuming continues the same "
         "strategy, so the document must not have changed"},
        {"{}", ""},
    };
    for (const auto& [state, refusal] : cases) {
        const Status loaded = (*volatility_of(holding(), 3, 252))->load_state(*parse_json(state));
        EXPECT_EQ(loaded ? "" : loaded.error().text(), refusal);
    }
    EXPECT_EQ(sharpe_of(holding(), 0, 252, 0).error().text(), "window period must be greater than zero");
    EXPECT_EQ(calmar_of(holding(), 0, 252).error().text(), "period must be > 0");
}

}  // namespace
}  // namespace torvex
