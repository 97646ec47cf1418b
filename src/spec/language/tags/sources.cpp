// What expressions start from: prices, series, constants, and what a strategy holds and has made.
#include "spec/document/holes.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

template <BarField field>
OperatorOf<double(Atom)> price() {
    return make::field(field);
}

Result<Chain<Snapshot, Atom>> pick(Builder& builder, const std::string* symbol, const std::string* freq,
                                   const std::string* stream) {
    return builder.picked(symbol, freq, stream);
}

Result<AnyChain> constant(const Json& literal) {
    if (literal.real()) return always(*literal.real());
    if (literal.boolean()) return always(*literal.boolean());
    if (literal.text()) return always(SharedText(*literal.text()));
    if (const auto hole = hole_in(literal)) {
        return refuse(
            fill("`{}` has no value — a placeholder is something `torvex check` validates *around*, so nothing "
                 "builds from it. Pass `--params {}=…`.",
                 hole->name, hole->name));
    }
    return refuse(
        "a list literal is only meaningful in a portfolio weight-share template — the per-child build pass "
        "rewrites it to !value <list[CHILD_INDEX]> before this arm ever runs. Either it's being used outside "
        "a portfolio, or PortfolioSpec::build failed to install the CHILD_INDEX slot.");
}

Result<AnyChain> book_alone() {
    return refuse(
        "a build-time source selector — it only makes sense as the `source:` of a book-reading node (e.g. "
        "`!drawdown { source: !portfolio_book }`), not as a standalone expression");
}

std::unexpected<Refusal> refuse_column(const Schema& schema, std::string_view key) {
    if (schema.size() == 0) {
        return refuse(fill(
            "overlay column {}: no overlay side channel is bound — feed `--series` data or a `file:` source "
            "that carries additional (non-OHLCV) columns to attach overlays",
            in_quotes(key)));
    }
    std::vector<std::string> keys;
    std::ranges::transform(schema.columns(), std::back_inserter(keys), &Schema::Column::key);
    return refuse(fill("overlay column {} is not registered. Registered columns: {}", in_quotes(key),
                       joined(keys, ", ")));
}
Result<AnyChain> column(Builder& builder, Chain<Snapshot, Atom> atoms, const std::string& key) {
    if (builder.context().reads_built_bars) return refuse("a bar that is built from others has no columns");
    // A series that lacks the column gives nothing. What others call by that name tells its type.
    SchemaPtr schema;
    for (const SeriesSet& series : {atoms->shape().series, builder.context().traded, SeriesSet()}) {
        schema = builder.context().columns->of(series);
        if (schema->index_of(key)) break;
    }
    const auto index = schema->index_of(key);
    if (!index) return refuse_column(*schema, key);
    const Schema::Column& column = schema->columns()[*index];
    if (column.is_mixed) {
        return refuse(fill("overlay column {} is {} in one series and of another type in the next",
                           in_quotes(key), type_name(column.type)));
    }
    const auto over_atoms = [&](auto reader) -> AnyChain {
        return over_expressions(std::move(reader), std::move(atoms));
    };
    return std::visit(over_atoms, make::column(column));
}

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
        "The current bar itself — the whole Candle, not a scalar. The default bar source of every "
        "bar-consuming indicator (`!atr`, `!obv`, `!adx`, …); wrap in Resample to lift a downstream bar "
        "indicator onto a higher timeframe."),
    Tag("pick", made<pick>, source, "candle leaves", kAtom,
        {{"symbol", FieldType::symbol, Omitted::absent,
          "Asset to project from the snapshot; defaults to the blessed series."},
         {"freq", FieldType::frequency, Omitted::absent,
          "Bar cadence for a cross-frequency snapshot (e.g. `1h`, `1d`). **Validated** — see stream."},
         {"stream", FieldType::str, Omitted::absent,
          "Which series of `symbol` to read, when it carries more than one. Two spellings, and the "
          "difference is a *format contract*: - `freq:` promises a bar cadence, and is **validated** "
          "against the same `N<unit>` alphabet `--frequency` uses (`1m` / `4h` / `1d` / `1w` / `1M`). "
          "`freq: 1hh` is a build error, as it always was. - `stream:` promises nothing, and is taken "
          "**verbatim**. That is what a series with no cadence needs — `stream: dollar-1e6`, a session id, "
          "a venue tag — and it is unavailable through `freq:` on purpose. Both resolve to the same "
          "StreamId; a validated `freq:` contributes its canonical token. Naming both is a build error "
          "rather than a precedence rule, because there is no reading of two different streams on one leaf "
          "that is right. The split is the general rule, not a special case: a field named for a format is "
          "checked against it, and an open field is left open. Dropping the `freq:` check to make room for "
          "opaque ids would have traded a build error for a leaf that silently reads nothing on every bar."}},
        "Cross-asset projection: project one asset's Atom out of the snapshot the CLI feeds each bar. Both "
        "fields are optional — an empty `!pick {}` behaves identically to the implicit single-entry unpack "
        "every atom-input leaf uses by default. Compose with any atom-input leaf via `source: !pick { "
        "symbol, freq }`. `freq` accepts the same `N<unit>` alphabet as `--frequency` (`1m` / `4h` / `1d` / "
        "`1w` / `1M`), so a cross-frequency snapshot disambiguates via `!pick { symbol: BTC, freq: 1h }`.")
        .weighing_its_fields(),
    Tag("value", made<constant>, source, "constants", kLiteral,
        Form(Form::newtype, {{"value", FieldType::literal, Omitted::required, {}}}),
        "A constant value — a number (`!value 70`, a `Real` source) or a string (`!value bull`, a `Str` source "
        "for `!eq` / `!ne`)."),
    Tag("entry", made<entry_of>, source, "position anchors", kReal, Form(Form::unit),
        "The current position's entry price — a SingleAssetStrategy anchor, for building stop-loss / "
        "take-profit levels."),
    Tag("peak", made<peak_of>, source, "position anchors", kReal, Form(Form::unit),
        "The running high since entry (a long trailing-stop anchor)."),
    Tag("trough", made<trough_of>, source, "position anchors", kReal, Form(Form::unit),
        "The running low since entry (a short trailing-stop anchor)."),
    Tag("strategy_book", made<book_alone>, source, "strategy book", kBook, Form(Form::unit),
        "The **strategy book** — the `Book` owned by the enclosing strategy scope "
        "(single/pairs/basket/multi/the current per-child instance of a portfolio's `weights:` expression). "
        "This is the default source of every book-reading node when its `source:` is omitted."),
    Tag("portfolio_book", made<book_alone>, source, "strategy book", kBook, Form(Form::unit),
        "The **portfolio aggregate book** — the mark-to-market view of the composite Portfolio. Only "
        "meaningful inside a portfolio's `weights:` expression; reported as a build error if referenced "
        "elsewhere."),
    Tag("equity", made<equity_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The marked-to-market equity of the book. Always `Some` (seeded at the book's `initial_equity`). See "
        "equity."),
    Tag("equity_peak", made<equity_peak_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The running peak of the book's equity. Always `Some`. See equity_peak."),
    Tag("drawdown", made<drawdown_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The book's current drawdown as a non-positive fraction — `(equity - peak) / peak`, `0` at a fresh "
        "peak. See drawdown."),
    Tag("return_per_bar", made<return_per_bar_of>, source, "strategy book", kReal,
        {kOtherSeries.giving(Slot::none)},
        "The just-completed bar's equity return — `(equity - prev_equity) / prev_equity`. `None` on the first "
        "bar (`warm_up_bars() = 2`). See return_per_bar."),
    Tag("trade_pnl", made<trade_pnl_of>, source, "strategy book", kReal, {kOtherSeries.giving(Slot::none)},
        "The realized P&L of the just-closed aggregate trade in reference-currency terms. `Some` only on the "
        "bar whose fill closed the trade. See trade_pnl. On the portfolio aggregate book (`source: "
        "!portfolio_book`) this is always `None` — the aggregate book is mark-driven and doesn't route "
        "fills, so no \"portfolio trade\" is defined."),
    Tag("trade_return", made<trade_return_of>, source, "strategy book", kReal,
        {kOtherSeries.giving(Slot::none)},
        "The just-closed trade's return as a fraction of the equity at trade open. `Some` only on the close "
        "bar. See trade_return. Also `None` on the portfolio aggregate book for the same reason as TradePnl."),
    Tag("get", made<column>, source, "overlay side channel", kColumn,
        {{"key", FieldType::str, Omitted::required,
          "Overlay column name to read from each bar's side-channel data."},
         kOtherSeries},
        "Read one overlay column by name from each atom's side-channel data. The column's declared OverlayType "
        "in the atom stream's schema picks the output type at build time: a `Real` column yields a "
        "`Real`-output source (fits everywhere a numeric source does), a `Bool` column yields a "
        "`Bool`-output source (fits in any signal position — `!get` reads as a signal directly), a `Str` "
        "column yields a `Str`-output source (feeds into `!eq` / `!ne` on the signal side). Builds panic on "
        "an unknown key or a type mismatch — a `Str` column in a Real-typed source position is caught "
        "downstream at `AsReal::new` with the \"expected Real\" panic, the same failure mode as any other "
        "type-clashed spec."),
};

}  // namespace

std::span<const Tag> source_tags() { return kTags; }

}  // namespace torvex
