/*
 * Takes single-strategy documents through their whole life: reading, building against columns and
 * an equity, and running over bars with a paper wallet. Reading and building can each fail with
 * texts of their own, and `fault` returns whichever comes first. The later tests check that the
 * series a document reads are carried by the bars, that a preset follows the cadence of its root,
 * and that one document can be built by several threads at once.
 */
#include "spec/strategies/strategy_document.h"

#include <future>

#include "spec/document_text.h"
#include "strategies/rules.h"

namespace torvex {
namespace {

// Holds no overlay columns, which is why `!get` fails in building with the text about a missing
// side channel. All builds share it, also across threads, and it is const.
const ColumnsPtr no_columns = std::make_shared<const SeriesColumns>();

// The kind is fixed to single, hence the `parsing single strategy:` in front of many faults. With
// no params given, a `!param` without a default fails here already.
Result<StrategyDocument> read(std::string_view text, const Params& params = {}) {
    return StrategyDocument::read(document(text), DocumentKind::single, params);
}

// What is wrong, in reading or else in building.
std::string fault(std::string_view text, double equity = 100.0) {
    // Building is reached just when reading succeeds, so a text with faults in both stages reports
    // the one from reading. An empty string means that both went through.
    const Result<StrategyDocument> spec = read(text);
    if (!spec) return spec.error().text();
    const auto strategy = spec->build(no_columns, equity);
    return strategy ? "" : strategy.error().text();
}

TEST(StrategyDocument, SaysWhatIsWrong) {
    // The start of a text tells its stage: `loading strategy:` for parameters, `parsing single
    // strategy:` for the shape, and neither for building. In building, `long` comes before
    // `short`, so overlay "a" is reported and not "b". With windows too large in both `!ema` and
    // the `!sma` inside it, the inner one is reported.
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"{root: BTC, foo: 1}",
         "parsing single strategy: unknown field `foo`, expected one of `root`, `long`, `short`, `sizing`, `rebalance_on`, "
         "`meta`"},
        {"{root: BTC, long: {exit: never}}", "parsing single strategy: missing field `enter`"},
        {"{root: BTC, long: {enter: never, size: 1}}",
         "parsing single strategy: unknown field `size`, expected one of `enter`, `exit`, `stop_loss`, `take_profit`"},
        {"{root: BTC, long: {enter: close}}",
         "parsing single strategy: !close produces Real, but a Bool-valued expression is required here"},
        {"42", "parsing single strategy: invalid type: integer `42`, expected struct SingleStrategySpec"},
        {"{root: !param SERIES}",
         "loading strategy: parameter `SERIES` is not set (pass `--params SERIES=…` or add a `default`)"},
        {"{root: ~}", "parsing single strategy: invalid type: unit value, expected a tagged value"},
        // Presets
        {"!buy_and_hold", "parsing single strategy: invalid type: unit value, expected struct variant"},
        {"!buy_and_hold {period: 3}",
         "parsing single strategy: unknown field `period`, expected `root` or `meta`"},
        {"!ma_crossover {root: BTC, slow: 3}", "parsing single strategy: missing field `fast`"},
        {"!ma_crossover {root: BTC, fast: 0, slow: 3}",
         "parsing single strategy: invalid value: integer `0`, expected a positive integer"},
        {"!ma_crossover {root: BTC, fast: 3, slow: 1000000000000000}",
         "there is not enough memory for its windows"},
        {"!buy_and_hold {root: !resample {every: 2, source: !current {source: !pick {symbol: B}}, inner: !pick {symbol: A}}}",
         "`root:` names 2 symbols (`A`, `B`); a preset document trades one there"},
        // Building: the account, the symbol, and then the expressions in their order
        {"{}",
         "`root:` names no symbol, so there is nothing to trade or to slice the input by — write one (`root: BTCUSDT`), or "
         "pass `--params SYMBOL=…`, or run against a single-series input, whose sole symbol the CLI fills in"},
        {"{root: BTC, long: {enter: !get {key: a}}, short: {enter: !get {key: b}}}",
         "!get > overlay column \"a\": no overlay side channel is bound — feed `--series` data or a `file:` source that "
         "carries additional (non-OHLCV) columns to attach overlays"},
        {"{root: BTC, sizing: !ema {period: 1000000000000000000, source: !sma {period: 1000000000000000}}}",
         "!ema > !sma > there is not enough memory for its window"},
    };
    for (const auto& row : rows) EXPECT_EQ(fault(row.text), row.fault) << row.text;
    // `{}` names no symbol either, so this also shows that the equity is checked before the
    // symbol.
    EXPECT_EQ(fault("{}", -0.5), "initial equity must be strictly positive, but the account reports -0.5");
    // NaN compares false with everything, so a check for values at or below zero would let it
    // through.
    EXPECT_EQ(fault("!buy_and_hold {}", std::nan("")),
              "initial equity must be strictly positive, but the account reports NaN");
}

// A rule that reads what no bar carries would never fire, and nobody would say so.
TEST(StrategyDocument, RefusesBarsWithoutTheSeriesThatItReads) {
    // One bar with two series: BTC on the stream 1h, and ETH without a stream. The cases below
    // depend on that difference.
    Snapshot bar;
    bar.push(Symbol("BTC"), StreamId("1h"), Atom{Candle{1, 1, 1, 1, 1}, {}, {}});
    bar.push(Symbol("ETH"), {}, Atom{Candle{1, 1, 1, 1, 1}, {}, {}});
    // Puts the expression into `sizing` and checks what the document reads against the bar. The X
    // under `meta` is carried by no bar either, yet it raises no complaint.
    const auto refusal = [&](const std::string& sizing) {
        const Status status = expect_series(
            "document", read("{root: BTC, meta: {pick: {symbol: X}}, sizing: " + sizing + "}")->series(),
            {&bar, 1});
        const std::string text = status ? "" : status.error().text();
        // Cuts the text at the first colon after "carries", so the rest of the message can change
        // freely. If either is absent, `find` gives npos and the whole text is kept, including the
        // empty one for success.
        return text.substr(0, text.find(':', text.find("carries")));
    };
    const auto close_of = [](const std::string& pick) { return "!close {source: !pick {" + pick + "}}"; };
    // ETH has no stream, so asking it for 1d is not refused. A frequency alone is met by any
    // series that has it, here BTC.
    for (const char* pick : {"symbol: ETH", "symbol: ETH, freq: 1d", "freq: 1h"})
        EXPECT_EQ(refusal(close_of(pick)), "") << pick;
    // Symbols are compared by exact case.
    EXPECT_EQ(refusal(close_of("symbol: eth")),
              "the document reads `!pick {symbol: eth}`, which no bar carries");
    // Unlike ETH, BTC does name its stream, and 1h is not 1d.
    EXPECT_EQ(refusal(close_of("symbol: BTC, freq: 1d")),
              "the document reads `!pick {symbol: BTC, freq: 1d}`, which no bar carries");
    // The root of a strategy nested inside an expression counts as read too.
    EXPECT_EQ(refusal("!max_drawdown {period: 3, strategy: !buy_and_hold {root: SOL}}"),
              "the document reads `!pick {symbol: SOL}`, which no bar carries");
}

// Presets read the series that their root names.
TEST(StrategyDocument, PresetsTradeTheCadenceOfTheirRoot) {
    // Each bar carries X twice: flat at 5 on 1h, and on 1d with a close that jumps from 5 to 9 at
    // the fourth bar.
    std::vector<Snapshot> bars;
    for (const double close : {5, 5, 5, 9, 9, 9, 9}) {
        bars.emplace_back().push(Symbol("X"), StreamId("1h"), Atom{Candle{5, 5, 5, 5, 1}, {}, {}});
        bars.back().push(Symbol("X"), StreamId("1d"), Atom{Candle{close, close, close, close, 1}, {}, {}});
    }
    const auto fills = [&](const char* freq) {
        // A new wallet for each run, with the same 100 that the build is told, so that no position
        // carries over from the other cadence.
        PaperWallet account(100.0);
        const auto spec =
            read(fill("!ma_crossover {root: !pick {symbol: X, freq: {}}, fast: 1, slow: 2}", freq));
        return run(**spec->build(no_columns, 100.0), bars, account).fills.size();
    };
    // On a flat series both averages stay equal and nothing crosses.
    EXPECT_EQ(fills("1h"), 0);
    // At the jump the average of one bar reaches 9 at once while that of two bars lags behind,
    // which gives one entry. The close does not fall again, so no exit follows.
    EXPECT_EQ(fills("1d"), 1);
}

// Sweeps do so.
TEST(StrategyDocument, IsBuiltFromManyThreadsAtOnce) {
    // One document serves all threads, so `build` must not change anything in it that another
    // build could see. The nested strategy in `sizing` and the stop put more than plain
    // expressions to the test.
    const StrategyDocument spec = *read(
        "{root: X, long: {enter: !lt {lhs: close, rhs: !bb_middle {period: 3}}, stop_loss: !mul {lhs: peak, rhs: 0.9}}, "
        "sizing: !max_drawdown {strategy: !ma_crossover {root: X, fast: 2, slow: 3}, period: 4}}");
    const std::vector<Snapshot> bars = bars_of(Symbol("X"), {9, 7, 8, 5, 6, 8, 3, 9, 7, 9, 6, 8, 4, 7, 9, 5});
    // Fifty builds and runs in a row, told as one text, so that a single run gone astray makes the
    // whole differ.
    const auto traded = [&] {
        std::string all;
        for (int i = 0; i < 50; ++i) {
            PaperWallet account(100.0);
            all += told(run(**spec.build(no_columns, 100.0), bars, account));
        }
        return all;
    };
    // Declared after everything that `traded` captures by reference. Futures from `std::async`
    // wait in their destructors, and these are destroyed first, so no thread outlives what it
    // reads.
    std::vector<std::future<std::string>> runs;
    // Without `std::launch::async` the library may put the work off until `get()`, and nothing
    // would overlap.
    for (int i = 0; i < 4; ++i) runs.push_back(std::async(std::launch::async, traded));
    // Runs in this thread while the other four are at work.
    const std::string expected = traded();
    // Makes sure that stops occur in what is told; without them the comparison would leave that
    // part untried.
    EXPECT_TRUE(expected.contains("stop")) << expected;
    for (auto& run : runs) EXPECT_EQ(run.get(), expected);
}

}  // namespace
}  // namespace torvex
