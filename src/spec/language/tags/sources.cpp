// What expressions start from: prices, series, constants, and what a strategy holds and has made.
#include "spec/document/holes.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Declares the tags that an expression can start from: the prices of a bar, the bar itself, one
// series out of several, constants, position and book readings, and overlay columns. A row of
// `kTags` joins a written name with a builder wrapped in `made`, the kind of value it gives, its
// fields and its help. The functions above the table are such builders; those that can fail return
// a `Result`, whose refusal carries a text for the writer of the document. `source_tags` hands the
// finished table out, so a new source needs a builder and a row.
template <BarField field>
OperatorOf<double(Atom)> price() {
    // The field is a template argument, so `price<BarField::close>` is a function without
    // parameters and can itself be the template argument of `made`.
    return make::field(field);
}

// The three names are of one type, so the compiler would not notice if their order and that of the
// fields in the `pick` row drifted apart. They are pointers because the row lets each of them be
// absent.
Result<Chain<Snapshot, Atom>> pick(Builder& builder, const std::string* symbol, const std::string* freq,
                                   const std::string* stream) {
    return builder.picked(symbol, freq, stream);
}

// Tries number, boolean and text in turn, and the first that fits decides the type of the chain:
// `!value 70` leaves at the first test, `!value bull` at the third. The return type is `AnyChain`
// because that type is known only once the literal has been read.
Result<AnyChain> constant(const Json& literal) {
    if (literal.real()) return always(*literal.real());
    if (literal.boolean()) return always(*literal.boolean());
    if (literal.text()) return always(SharedText(*literal.text()));
    // A placeholder without a value has to be caught before the last refusal, which would
    // otherwise tell the user about lists. The name goes in twice, once to say what is missing and
    // once for the `--params` hint.
    if (const auto hole = hole_in(literal)) {
        return refuse(
            fill("`{}` has no value — a placeholder is something `torvex check` validates *around*, so nothing "
                 "builds from it. Pass `--params {}=…`.",
                 hole->name, hole->name));
    }
    // What none of the tests above accepts ends here, and the text takes it to be a list. In a
    // portfolio's weights such a list is rewritten to an indexed form first, so it does not reach
    // this line.
    return refuse(
        "a list literal is only meaningful in a portfolio weight-share template — the per-child build pass "
        "rewrites it to !value <list[CHILD_INDEX]> before this arm ever runs. Either it's being used outside "
        "a portfolio, or PortfolioSpec::build failed to install the CHILD_INDEX slot.");
}

// Shared by the rows `strategy_book` and `portfolio_book`. A book is no series of values, so
// building one as an expression gives this refusal; the two words are there for the `source:` of
// nodes such as `!drawdown`.
Result<AnyChain> book_alone() {
    return refuse(
        "a build-time source selector — it only makes sense as the `source:` of a book-reading node (e.g. "
        "`!drawdown { source: !portfolio_book }`), not as a standalone expression");
}

// Returns the bare `std::unexpected`, which converts to a `Result` of whatever value type, so
// `column` can return it as it is.
std::unexpected<Refusal> refuse_column(const Schema& schema, std::string_view key) {
    // An empty schema is told apart first: the list of registered columns below would be blank,
    // and the user needs to hear how to supply columns at all.
    if (schema.size() == 0) {
        return refuse(fill(
            "overlay column {}: no overlay side channel is bound — feed `--series` data or a `file:` source "
            "that carries additional (non-OHLCV) columns to attach overlays",
            in_quotes(key)));
    }
    // Copies out the keys alone, through the projection, so that they can be joined: columns
    // `funding` and `regime` end the message with `funding, regime`.
    std::vector<std::string> keys;
    std::ranges::transform(schema.columns(), std::back_inserter(keys), &Schema::Column::key);
    return refuse(fill("overlay column {} is not registered. Registered columns: {}", in_quotes(key),
                       joined(keys, ", ")));
}
// Finds a schema that knows the key, refuses a missing or mixed column, then puts a reader of the
// column's type over `atoms`. The shape of `atoms` is read before the chain is moved from, so the
// lookup has to stay ahead of the last step.
Result<AnyChain> column(Builder& builder, Chain<Snapshot, Atom> atoms, const std::string& key) {
    if (builder.context().reads_built_bars) return refuse("a bar that is built from others has no columns");
    // A series that lacks the column gives nothing. What others call by that name tells its type.
    SchemaPtr schema;
    // Goes from the series that the atoms come from, to the traded ones, to the default
    // `SeriesSet()`, and stops at the first schema with the key. If none has it, `schema` is left
    // at the last one, and those are the columns that the refusal lists.
    for (const SeriesSet& series : {atoms->shape().series, builder.context().traded, SeriesSet()}) {
        schema = builder.context().columns->of(series);
        if (schema->index_of(key)) break;
    }
    // Asked again because the loop keeps only the schema, and it can also end without a match.
    const auto index = schema->index_of(key);
    if (!index) return refuse_column(*schema, key);
    const Schema::Column& column = schema->columns()[*index];
    // A chain has one value type, fixed when it is built, so a column whose type changes from
    // series to series has no reader that fits.
    if (column.is_mixed) {
        return refuse(fill("overlay column {} is {} in one series and of another type in the next",
                           in_quotes(key), type_name(column.type)));
    }
    // Generic because the reader's type differs with the column's, while `std::visit` needs one
    // return type, hence `AnyChain`. It moves `atoms` out through the reference, which is sound
    // only because the visit calls it once.
    const auto over_atoms = [&](auto reader) -> AnyChain {
        return over_expressions(std::move(reader), std::move(atoms));
    };
    return std::visit(over_atoms, make::column(column));
}

// The kind in a row tells where its tag fits: `kReal` for prices, `kCandle` for the whole bar,
// `kAtom` for `pick`, whose result is read by other sources. `kLiteral` and `kColumn` stand where
// the type depends on what is written or on the column found. The book rows take
// `kOtherSeries.giving(Slot::none)`, the same field with another slot, since their `source:` names
// a book and not a series.
constexpr Tag kTags[] = {
    Tag("close", made<price<BarField::close>>, source, "candle leaves", kReal, {kOtherSeries},
        "The bar's close price."),
    Tag("high", made<price<BarField::high>>, source, "candle leaves", kReal, {kOtherSeries},
        "The bar's high price."),
    Tag("low", made<price<BarField::low>>, source, "candle leaves", kReal, {kOtherSeries},
        "The bar's low price."),
    Tag("open", made<price<BarField::open>>, source, "candle leaves", kReal, {kOtherSeries},
        "The bar's open price."),
    Tag("volume", made<price<BarField::volume>>, source, "candle leaves", kReal, {kOtherSeries},
        "The bar's traded volume."),
    Tag("typical", made<price<BarField::typical>>, source, "candle leaves", kReal, {kOtherSeries},
        "The typical price, `(high + low + close) / 3`."),
    Tag("median", made<price<BarField::median>>, source, "candle leaves", kReal, {kOtherSeries},
        "The median price, `(high + low) / 2`."),
    Tag("current", made<make::current>, source, "candle leaves", kCandle, {kOtherSeries},
        "The current bar itself, and not one of its prices. What reads whole bars (`!atr`, `!obv`, `!adx`, …) "
        "reads this one by default; within `!resample` it is the built bar."),
    Tag("pick", made<pick>, source, "candle leaves", kAtom,
        {{"symbol", FieldType::symbol, Omitted::absent,
          "The asset to read; defaults to the strategy's own series."},
         {"freq", FieldType::frequency, Omitted::absent,
          "The cadence of its bars (`1h`, `1d`), where it has several. It is checked, and `stream` is not."},
         {"stream", FieldType::str, Omitted::absent,
          "Which series of `symbol` to read, where it has several. `freq:` names a cadence (`1m` / `4h` / "
          "`1d` / `1w` / `1M`) and is checked: `freq: 1hh` is an error. `stream:` takes any name as it is, "
          "such as `dollar-1e6` or that of a session. Naming both is an error, too."}},
        "One asset's series out of a bar of several, as the `source:` of what reads bars: `!close { source: "
        "!pick { symbol: ETH } }`. Both fields are optional, and `!pick {}` takes the only series that the "
        "bar has. Where a symbol has bars of several cadences, `freq` says which: `!pick { symbol: BTC, freq: "
        "1h }`.")
        .weighing_its_fields(),
    Tag("value", made<constant>, source, "constants", kLiteral,
        Form(Form::newtype, {{"value", FieldType::literal, Omitted::required, {}}}),
        "A constant value — a number (`!value 70`, a `Real` source) or a string (`!value bull`, a `Str` source "
        "for `!eq` / `!ne`)."),
    Tag("entry", made<entry_of>, source, "position anchors", kReal, Form(Form::unit),
        "The entry price of the current position, for stop-loss / take-profit levels: `!mul { lhs: entry, "
        "rhs: 0.95 }`. A level rests from the bar after the entry on, so nothing closes a position on the bar "
        "that opens it."),
    Tag("peak", made<peak_of>, source, "position anchors", kReal, Form(Form::unit),
        "The running high since entry (a long trailing-stop anchor)."),
    Tag("trough", made<trough_of>, source, "position anchors", kReal, Form(Form::unit),
        "The running low since entry (a short trailing-stop anchor)."),
    Tag("strategy_book", made<book_alone>, source, "strategy book", kBook, Form(Form::unit),
        "The book of the strategy: its equity and its trades. Within a portfolio's `weights:` it is that of "
        "each child. All that reads a book reads this one, unless its `source:` names another."),
    Tag("portfolio_book", made<book_alone>, source, "strategy book", kBook, Form(Form::unit),
        "The book of the whole portfolio. Only a portfolio's `weights:` can read it; elsewhere it is an error."),
    Tag("equity", made<equity_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The equity of the book, at the last prices. It has a value on every bar."),
    Tag("equity_peak", made<equity_peak_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The highest equity of the book so far. It has a value on every bar."),
    Tag("drawdown", made<drawdown_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The book's current drawdown as a fraction, `(equity - peak) / peak`: `0` at a new peak, and negative "
        "below."),
    Tag("return_per_bar", made<return_per_bar_of>, source, "strategy book", kReal,
        {kOtherSeries.giving(Slot::none)},
        "What the book has earned on the last bar, `(equity - prev_equity) / prev_equity`. `None` on the "
        "first bar."),
    Tag("trade_pnl", made<trade_pnl_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "What the trade that has just closed has earned, in money. It has a value only on the bar whose fill "
        "closed it, and never in `source: !portfolio_book`: a portfolio has no trades of its own."),
    Tag("trade_return", made<trade_return_of>, source, "strategy book", kReal,
        {kOtherSeries.giving(Slot::none)},
        "The return of the trade that has just closed, as a fraction of "
        "the equity that it began with. It has a value only on the bar "
        "whose fill closed it, and never in `source: !portfolio_book`."),
    Tag("get", made<column>, source, "overlay columns", kColumn,
        {{"key", FieldType::str, Omitted::required, "The name of the column."}, kOtherSeries},
        "An overlay column of the bars, by its name. One of numbers goes wherever numbers do, one of booleans "
        "is a signal, and one of texts is compared by `!eq` and `!ne`. A column that the bars lack is an "
        "error, and so is one of another type than its place wants."),
};

}  // namespace

// The table has static storage, so the span stays valid for the whole run and nothing is copied.
// Its name is local to the file, which lets the sibling tables be called `kTags` as well.
std::span<const Tag> source_tags() { return kTags; }

}  // namespace torvex
