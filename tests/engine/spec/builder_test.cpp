/*
 * Follows expressions from their text to a running chain: the text becomes a document, a Reader
 * makes nodes of it, and a Builder with a context of columns, root series and books turns these
 * into a chain, which one snapshot then updates. Some tests make a sample for each tag from the
 * tag's own fields, so that a new tag is covered without a case of its own. The others compare a
 * fault or a value, both as text, with a table.
 */
#include "spec/language/builder.h"

#include "schema_of.h"
#include "spec/document/placeholders.h"
#include "spec/document_text.h"
#include "spec/language/made.h"
#include "spec/language/reader.h"

namespace torvex {
namespace {

// --- every row of the table -------------------------------------------------------------------------------

constexpr WrittenField kPeriod{"period", FieldType::positive_uint, Omitted::required, {}},
    kMayLackPeriod{"period", FieldType::positive_uint, {}, {}},
    kSeries{"source", FieldType::node, "!close", {}, Slot::real}, kSignal = kSeries.giving(Slot::boolean);

// Whether a row with these fields, and this maker, compiles.
template <auto maker, const auto&... fields>
concept Fits = requires {
    typename std::integral_constant<std::size_t,
                                    places_of(std::array{fields...}, MakerOf<maker>::parameters)[0]>;
};
// The fields are matched with the maker's parameters by what they hold, so their order in the row
// is free.
static_assert(Fits<make::sma, kPeriod, kSeries> && Fits<make::sma, kSeries, kPeriod>);
// One field too few and one too many are both refused.
static_assert(!Fits<make::sma, kSeries> && !Fits<make::sma, kPeriod, kSeries, kPeriod>);
// So are a Bool series where the maker takes a Real one, and a period that may be missing where
// the maker needs one.
static_assert(!Fits<make::sma, kPeriod, kSignal> && !Fits<make::sma, kMayLackPeriod, kSeries>);

// Something that fits a field.
Json sample(const WrittenField& field, std::uint64_t period) {
    switch (field.type) {
        case FieldType::positive_uint:
            return period;
        case FieldType::number:
            return 0.5;
        case FieldType::record_list:
            return document("[{when: 1, value: close}]");
        case FieldType::literal:
            return 3;
        case FieldType::node_list:
            return document("[never, never]");
        case FieldType::strategy:
            return document("!ma_crossover {root: BTC, fast: 2, slow: 3}");
        case FieldType::node:
            // The source must have the type of its slot, or the sample would fail for its own
            // fault and not for that of the tag.
            return field.slot == Slot::boolean ? "never" : field.slot == Slot::candle ? "current" : "close";
        default:
            // Also the name of the Real column in with_columns, so that a sample which reads a
            // column finds it.
            return "column";
    }
}

// An expression with what it needs, or with this number in all its windows.
Json sample(const Tag& tag, std::optional<std::uint64_t> window = {}) {
    const auto fields = tag.form.fields();
    // Five when no window is asked for, enough for tags that refuse a single point, such as
    // !linreg_slope.
    const std::uint64_t period = window.value_or(5);
    // These two shapes hold a bare value under the tag, without the names of fields, so the first
    // field tells what to write.
    if (tag.form.shape == Form::newtype || tag.form.shape == Form::seq) {
        return Json::Object{{std::string(tag.name), sample(fields[0], period)}};
    }
    Json::Object body;
    for (const WrittenField& field : fields) {
        // With a given window, the windows that may be left out are written too. Otherwise they
        // would keep their defaults and the extreme number would not reach them.
        const bool is_window = window && field.type == FieldType::positive_uint;
        if (is_window || field.omitted.meaning == Omitted::required)
            body.emplace(field.name, sample(field, period));
    }
    return Json::Object{{std::string(tag.name), std::move(body)}};
}

// A fault in reading is handed on as it is, so callers see one kind of error, whichever of the two
// steps refused.
Result<AnyChain> build(const Json& expression, BuildContext context = {}) {
    const Result<NodePtr> node = Reader().expression(expression);
    if (!node) return std::unexpected(node.error());
    return Builder(std::move(context)).expression(**node);
}

BuildContext with_columns() {
    // A Real column for the samples, and a Str column for the faults of a wrong type.
    const SchemaPtr schema = schema_of({{"column", OverlayType::Real}, {"venue", OverlayType::Str}});
    return {.columns = std::make_shared<const SeriesColumns>(schema)};
}

TEST(EveryTag, GivesWhatItsRowSays) {
    for (const Tag* tag : expression_tags()) {
        // A book is no series of its own. Other tags, such as !equity, read it as their source.
        const bool is_book = tag->name == "strategy_book" || tag->name == "portfolio_book";
        if (is_book) continue;
        const Json expression = sample(*tag);
        const Result<AnyChain> chain = build(expression, with_columns());
        ASSERT_TRUE(chain) << expression.write() << ": " << chain.error().text();
        // What a node says of its type before it is built must agree with the chain that is built
        // from it.
        const auto told = (*Reader().expression(expression))->type();
        EXPECT_EQ(told.value_or(chain->type()), chain->type()) << tag->name;
        // The type of !get is that of its column, which the node alone cannot know. Without this
        // line a tag that stopped telling its type would pass the line above.
        EXPECT_EQ(told.has_value(), tag->name != "get") << tag->name;
    }
}

// Nothing that a document says may end the process or fill the memory.
TEST(EveryTag, SurvivesAnyWindow) {
    // The smallest window, one far beyond any memory, and the largest number of 64 bits, where
    // adding one would wrap to zero. An error as a result is fine here, but an exception is not.
    for (const std::uint64_t period :
         {std::uint64_t{1}, std::uint64_t{10'000'000'000'000}, ~std::uint64_t{0}}) {
        for (const Tag* tag : expression_tags()) {
            EXPECT_NO_THROW((void)build(sample(*tag, period), with_columns())) << tag->name;
        }
    }
    EXPECT_EQ(build(document("!sma {period: 10000000000000000}")).error().text(),
              "!sma > there is not enough memory for its window");
}

// --- faults -----------------------------------------------------------------------------------------------

std::string fault(std::string_view text, BuildContext context = with_columns()) {
    // Gives "built" when there is no fault, so that a row which wrongly succeeds fails with a
    // readable text.
    const Result<AnyChain> chain = build(document(text), std::move(context));
    return chain ? "built" : chain.error().text();
}

TEST(Builder, LeadsToTheFault) {
    // A fault begins with the tags that lead to it, the outermost first, and a bare value appears
    // as !value. The left side is built before the right: under !and the wrong type of lhs is
    // told, not the unknown column of rhs. A source is also built before its tag checks its own
    // numbers, so !linreg_slope with a period of 1 still tells of the column below it.
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"!ema {period: 3, source: !get {key: venue}}", "!ema > !get > expected a Real expression, got Str"},
        {"!not {and: {lhs: !get {key: column}, rhs: !get {key: x}}}",
         "!not > !and > !get > expected a Bool expression, got Real"},
        {"!any [never, !get {key: column}]", "!any > !get > expected a Bool expression, got Real"},
        {"!eq {lhs: !get {key: column}, rhs: a}", "!eq > !value > expected a Real expression, got Str"},
        {"!changed {get: {key: venue}}", "!changed > !get > !changed needs a Bool or Real inner, got Str"},
        {"!get {key: x}", R"(!get > overlay column "x" is not registered. Registered columns: column, venue)"},
        {"!value [1, 2]",
         "!value > a list literal is only meaningful in a portfolio weight-share template — the per-child "
         "build pass rewrites it to !value <list[CHILD_INDEX]> before this arm ever runs. Either it's being "
         "used outside a portfolio, or PortfolioSpec::build failed to install the CHILD_INDEX slot."},
        {"!linreg_slope {period: 1, source: !ema {period: 2, source: !get {key: venue}}}",
         "!linreg_slope > !ema > !get > expected a Real expression, got Str"},
        {"!linreg_slope {period: 1}",
         "!linreg_slope > `period` must be at least 2, got 1 — a single point has no slope"},
        {"!variance_ratio {period: 3, lag: 1}", "!variance_ratio > `lag` must be at least 2, got 1"},
        {"!exp {source: 1, base: -2}",
         "!exp > `base` must be a finite positive number distinct from 1.0, got -2"},
        {"!dollar_bars {threshold: 0, inner: close}",
         "!dollar_bars > `dollar_bars` needs a finite threshold greater than zero, got 0"},
        {"!vol_target {target: 0, window: 3, bars_per_year: 1}",
         "!vol_target > target_annualized_vol must be > 0"},
        {"!drawdown {source: !portfolio_book}",
         "!drawdown > !portfolio_book: not inside a portfolio weight scope — this source only makes sense in a "
         "portfolio's `weights:` expression"},
        // A match is checked before anything of it is built, its default is built first.
        {"!match {on: 1, default: 0, cases: []}",
         "!match > `cases` must not be empty (use `!if_else` for a single branch, or reduce to `default` if "
         "there's nothing to match)"},
        {"!match {on: 1, default: 0, cases: [{when: 1, value: 0}, {when: a, value: 0}]}",
         "!match > case 1 `when:` is a string but case 0 is a number — all cases must dispatch on the "
         "same type"},
        {"!match {on: 1, default: 0, cases: [{when: true, value: 0}]}",
         "!match > case 0 `when:` is a bool — a match dispatches on a number or a string, not a boolean"},
        {"!match {on: !get {key: x}, default: !get {key: venue}, cases: [{when: a, value: 0}]}",
         "!match > !get > expected a Real expression, got Str"},
    };
    for (const auto& row : rows) EXPECT_EQ(fault(row.text), row.fault) << row.text;
    // Without any columns the fault is another one, as there is nothing to list.
    EXPECT_EQ(
        fault("!get {key: x}", {}),
        "!get > overlay column \"x\": no overlay side channel is bound — feed `--series` data or a `file:` "
        "source that carries additional (non-OHLCV) columns to attach overlays");
    // The list is flat in the text, but its 3000 items still count as depth in the chain that is
    // built.
    EXPECT_EQ(fault("!all [" + joined(std::vector<std::string>(3000, "true"), ", ") + "]"),
              "!all > an indicator chain can be at most 2000 nodes deep");
}

TEST(Builder, TellsWhenAStandInMayBeAtFault) {
    const auto checked = [](const char* text) {
        Holes holes;
        const Reader reader(&holes);
        const Json value = *bind_params_for_check(document(text), {}, holes);
        BuildContext context = with_columns();
        bool refused_a_stand_in = false;
        // The builder reports through this pointer, so the flag has to outlive the build.
        context.refused_a_stand_in = &refused_a_stand_in;
        const bool is_built = Builder(context).expression(**reader.expression(value)).has_value();
        return std::pair(is_built, refused_a_stand_in);
    };
    // What a tag needs by itself, the stand-ins have.
    EXPECT_EQ(checked("!linreg_slope {period: !param P}"), std::pair(true, false));
    EXPECT_EQ(checked("!log {base: !param B}"), std::pair(true, false));
    EXPECT_EQ(checked("!sar {step: !param S, max: !param M}"), std::pair(true, false));
    // Fields that depend on each other may still be refused, and the rest is built.
    EXPECT_EQ(checked("!variance_ratio {period: !param P, lag: 30}"), std::pair(true, true));
    EXPECT_EQ(checked("!match {on: close, cases: !param C, default: 1}"), std::pair(true, true));
    // The refusal happens inside a strategy that is nested in the expression, and must still reach
    // the flag outside.
    EXPECT_EQ(
        checked(
            "!max_drawdown {period: 3, strategy: {root: BTC, sizing: !variance_ratio {period: !param P, lag: "
            "30}}}"),
        std::pair(true, true));
    // A fault beside a placeholder is a fault.
    EXPECT_EQ(checked("!percentile {period: !param P, pct: 7}"), std::pair(false, false));
    // Here the source is wrong whatever M will be, as the tag reads a book and close is none.
    EXPECT_EQ(checked("!drawdown_throttle {max_drawdown: !param M, source: close}"), std::pair(false, false));
    EXPECT_EQ(checked("!variance_ratio {period: !param P, lag: 30, source: !linreg_slope {period: 1}}"),
              std::pair(false, true));
    EXPECT_EQ(checked("!ema {period: !param P, source: !linreg_slope {period: 1}}"), std::pair(false, false));
    EXPECT_EQ(
        checked("!add {lhs: !variance_ratio {period: !param P, lag: 30}, rhs: !linreg_slope {period: 1}}"),
        std::pair(false, true));
}

// --- series -----------------------------------------------------------------------------------------------

// At midnight, BTC closes at 1 on its bar of an hour and at 2 on that of a day, ETH at 3 without a stream.
Snapshot three_series() {
    // The prices differ, so the value of an expression tells which series it read.
    const auto closing_at = [](double price) {
        return Atom{Candle{price, price, price, price, 1}, {}, Timestamp{0}};
    };
    Snapshot snapshot;
    snapshot.push(Symbol("BTC"), StreamId("1h"), closing_at(1));
    snapshot.push(Symbol("BTC"), StreamId("1d"), closing_at(2));
    snapshot.push(Symbol("ETH"), {}, closing_at(3));
    return snapshot;
}

// Updates the chain once and writes the outcome as text: a number, "none" when the chain gives no
// value, "stopped" when the update throws Stopped, or the fault if nothing was built. The
// expression must be Real, since the conversion is not checked.
std::string value_of(std::string_view text, BuildContext context) {
    Result<AnyChain> chain = build(document(text), std::move(context));
    if (!chain) return chain.error().text();
    try {
        const MaybeReal value = (*std::move(*chain).into<double>())->update(three_series());
        return value ? plain(*value) : "none";
    } catch (const Stopped&) {
        return "stopped";
    }
}

TEST(Builder, ReadsTheSeriesThatIsMeant) {
    // A source takes from the root what it leaves out: under BTC at 1d, an empty !pick reads 2,
    // and one with just a freq of 1h stays with BTC and reads 1. A freq of 24h does not find the
    // stream 1d, although both are as long. Without a root, close stops because three entries have
    // candles, while hour needs no more than the time, which is midnight.
    const struct {
        const char *root, *expression, *value;
    } rows[] = {
        {"!pick {symbol: ETH}", "close", "3"},
        {"!pick {symbol: BTC, freq: 24h}", "close", "none"},
        {"!pick {symbol: BTC, freq: 1d}", "close", "2"},
        {"!pick {symbol: BTC, stream: 1d}", "!close {source: !pick {}}", "2"},
        {"!pick {symbol: BTC, freq: 1d}", "!close {source: !pick {freq: 1h}}", "1"},
        {"!pick {symbol: BTC}", "!close {source: !pick {symbol: ETH}}", "3"},
        {"!pick {symbol: BTC}", "!close {source: !pick {symbol: XRP}}", "none"},
        {"~", "close", "stopped"},
        {"~", "!close {source: !pick {symbol: ETH}}", "3"},
        {"~", "hour", "0"},
        {"!pick {symbol: BTC, freq: 4x}", "close",
         "!close > invalid frequency \"4x\": `4x`: unknown unit `x`, expected one of m/h/d/w/M"},
        {"!unstable {source: !pick {symbol: ETH}}", "close", "3"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(value_of(row.expression, {.root = document(row.root)}), row.value)
            << row.root << ": " << row.expression;
    }
    EXPECT_EQ(value_of("!pick {symbol: ''}", {}),
              "!pick > `symbol` is empty; give an asset name, or omit the key to read the blessed series");
    // With a kind given, a missing source is refused while building. Without one, as in the row of
    // ~ and close above, it stops when it is run.
    EXPECT_EQ(
        value_of("!ema {period: 2}", {.ambiguous_kind = "pairs"}),
        "!ema > !close > no `source:` and no blessed series to fall back on — a pairs document holds more than "
        "one asset, so which one this reads is ambiguous. Name it explicitly, e.g. `!close { source: !pick { "
        "symbol: BTCUSDT } }`");
}

// A bar that is built from others is a candle alone.
TEST(Builder, ReadsBuiltBars) {
    // The columns are bound so that !get below is refused for reading a built bar and not for want
    // of columns.
    const BuildContext pairs{.columns = with_columns().columns, .ambiguous_kind = "pairs"};
    const auto over_bars = [&](const std::string& inner) {
        const std::string source = "!current {source: !pick {symbol: ETH}}";
        // One bar is enough to complete a built one here, so the single update of value_of already
        // gives a value.
        return value_of("!resample {every: 1, source: " + source + ", inner: " + inner + "}", pairs);
    };
    EXPECT_EQ(over_bars("close"), "3");
    // Built bars may be built from built bars. The candle has a volume of 1, which reaches the
    // threshold at once, and the empty !pick means the bar at hand.
    EXPECT_EQ(over_bars("!volume_bars {threshold: 1, inner: !close {source: !pick {}}}"), "3");
    // Each of these asks for something that a lone candle lacks: a symbol, a stream, a time or a
    // column. The refusal must also come from within a condition and a nested strategy.
    for (const char* inner :
         {"!close {source: !pick {symbol: ETH}}", "!close {source: !pick {freq: 1d}}", "hour",
          "!if_else {cond: is_weekday, then: 1, otherwise: 2}", "!get {key: column}",
          "!max_drawdown {period: 3, strategy: {root: BTC, sizing: hour}}"}) {
        EXPECT_TRUE(over_bars(inner).contains("a bar that is built from others"))
            << inner << ": " << over_bars(inner);
    }
}

// A few lines that say the same again and again.
TEST(Builder, BoundsWhatIsBuilt) {
    std::string text = "- &a0 !add {lhs: close, rhs: close}\n";
    // Each line holds the former one twice. Counted as an add and its two closes, the first has 3
    // expressions, the next 7, then 15, and the last, a15, has 2^17 - 1 = 131071, more than the
    // bound.
    for (int i = 1; i < 16; ++i) text += fill("- &a{} !add {lhs: *a{}, rhs: *a{}}\n", i, i - 1, i - 1);
    const Result<AnyChain> chain = build(document(text).list()->back());
    ASSERT_FALSE(chain);
    // Just the end is compared, as the path of tags before it depends on where the count ran out.
    EXPECT_TRUE(chain.error().text().ends_with("a strategy is built of at most 100000 expressions"));
}

TEST(Builder, ReadsThePositionAndTheBookOfItsStrategy) {
    BuildContext context;
    // The two books hold different amounts, so the equity that is read tells which book it came
    // from. Without a source it is that of the strategy.
    context.book = Joint<Book>(Book(5));
    context.portfolio_book = Joint<Book>(Book(7));
    (*context.position)->entry = 42;
    EXPECT_EQ(value_of("entry", context), "42");
    EXPECT_EQ(value_of("equity", context), "5");
    EXPECT_EQ(value_of("!equity {source: !strategy_book}", context), "5");
    EXPECT_EQ(value_of("!equity {source: !portfolio_book}", context), "7");
    // The book has not fallen from its peak, so the throttle leaves the size whole.
    EXPECT_EQ(value_of("!drawdown_throttle {max_drawdown: 0.5}", context), "1");
    // After one update the window of 3 is not full, so the seed itself is given, not the seed
    // times the fraction, which would be 0.125.
    EXPECT_EQ(value_of("!fractional_kelly {kelly_fraction: 0.5, window: 3, seed: 0.25}", context), "0.25");
    EXPECT_EQ(value_of("!equity_vol_target {target: 2, window: 3, bars_per_year: 4}", context), "1");
    EXPECT_EQ(
        value_of("!drawdown {source: close}", context),
        "!drawdown > expected a book source (!strategy_book or !portfolio_book) in the `source:` slot of a "
        "book-reading node, got !close");
}

}  // namespace
}  // namespace torvex
