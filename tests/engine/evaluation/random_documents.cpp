#include "random_documents.h"

#include "schema_of.h"
#include "spec/language/kinds/kinds.h"
#include "spec/language/tags/families.h"

namespace torvex {
namespace {

const SchemaPtr columns = schema_of({{"rate", OverlayType::Real}, {"calm", OverlayType::Bool}});

constexpr DocumentKind kinds[] = {DocumentKind::single, DocumentKind::single, DocumentKind::pairs,
                                  DocumentKind::basket, DocumentKind::multi};

class Writer {
public:
    Writer(Dice& dice, DocumentKind kind, bool names_hours)
        : dice_(dice), kind_(kind), names_hours_(names_hours) {}

    Json document() {
        const Json written = body(row_of(kind_).fields.fields, 2);
        // Rules for many symbols have no root: what reads no series of a symbol goes by all that it has.
        if (names_hours_ && is_template() && !written.write().contains("SYM")) return document();
        if (kind_ != DocumentKind::pairs) return written;
        Json::Object pair = *written.object();  // without the short spelling of its long side
        for (const char* name : {"enter", "exit", "stop_loss", "take_profit"}) pair.erase(name);
        return pair;
    }

    // What may stand in a field.
    Json value(const WrittenField& field, std::size_t depth) {
        switch (field.type) {
            case FieldType::root: {
                const char* symbol = field.name == "right" ? "ETH" : "BTC";
                return names_hours_ ? hours_of(symbol) : symbol;
            }
            case FieldType::selection: {
                const Tag& rule = vocabulary_tags()[dice_.below(4)];
                return Json::Object{{std::string(rule.name), body(rule, depth)}};
            }
            case FieldType::universe:
                return Json::Object{{"any_of", Json::List{"BTC", dice_.one_of(symbols)}}};
            case FieldType::boolean:
                return dice_.one_in(2);
            case FieldType::record:
                return body(field.record->fields, depth);
            case FieldType::node:
            case FieldType::typed_node:
                return expression(field, depth);
            case FieldType::node_list:
                return Json::List{expression(field, depth), expression(field, depth)};
            case FieldType::record_list:
                return Json::List{body(field.record->fields, depth), body(field.record->fields, depth)};
            case FieldType::children:
                return Json::List{body(field.record->fields, depth), body(field.record->fields, depth)};
            case FieldType::child_strategy:
                return Writer(dice_, dice_.one_of(kinds), names_hours_).document();
            case FieldType::weights:
                return dice_.one_in(2) ? record(depth) : Json::List{1.0, dice_.real(0.5, 2.0)};
            case FieldType::policy:
                return "largest_first";
            case FieldType::strategy:
                return Json::Object{
                    {"ma_crossover",
                     Json::Object{{"root", names_hours_ ? hours_of("BTC") : "BTC"}, {"fast", 2}, {"slow", 5}}}};
            case FieldType::positive_uint:
                return 1 + dice_.below(9);
            case FieldType::uint:
                return dice_.below(5);
            case FieldType::literal:
                return static_cast<double>(dice_.below(3));
            case FieldType::number:
                return dice_.one_of(numbers);
            case FieldType::symbol:
                return dice_.one_of(symbols);
            case FieldType::frequency:
                return "1h";
            default:
                return dice_.one_of(names);
        }
    }

    Json body(const Tag& tag, std::size_t depth) {
        const bool is_alone = tag.form.shape == Form::newtype || tag.form.shape == Form::seq;
        return is_alone ? value(tag.form.fields()[0], depth) : body(tag.form.fields(), depth);
    }
    Json body(std::span<const WrittenField> fields, std::size_t depth) {
        Json::Object body;
        for (const WrittenField& field : fields) {
            if (names_hours_ && kind_ != DocumentKind::pairs && is_level(field)) continue;
            const bool is_needed = field.omitted.meaning == Omitted::required ||
                                   field.type == FieldType::root || (names_hours_ && reads_series(field));
            if (field.type != FieldType::other && (is_needed || !dice_.one_in(3))) {
                body.emplace(field.name, value(field, depth));
            }
        }
        return body;
    }

private:
    // Whether a field that is left out stands for the document's own series, in all of its cadences.
    static bool reads_series(const WrittenField& field) {
        return field.slot == Slot::atom || field.omitted.meaning == Omitted::expression;
    }
    static bool is_level(const WrittenField& field) {
        return field.name == "stop_loss" || field.name == "take_profit";
    }
    static Json hours_of(Json symbol) {
        return Json::Object{{"pick", Json::Object{{"symbol", std::move(symbol)}, {"freq", "1h"}}}};
    }
    bool is_template() const { return kind_ == DocumentKind::basket || kind_ == DocumentKind::multi; }
    Json hours() {
        return hours_of(is_template() ? Json(Json::Object{{"slot", "SYM"}}) : dice_.one_of(symbols));
    }

    // Half of the leaves are prices, and levels are mostly near one: what compares them has something to tell.
    Json expression(const WrittenField& field, std::size_t depth) {
        if (names_hours_ && field.slot == Slot::atom) return hours();
        if (field.slot == Slot::none && field.name == "source") return books();
        // Among several symbols a gate has none of its own to read.
        if (field.name == "rebalance_on" && kind_ != DocumentKind::single) {
            return Json::Object{{"every", 1 + dice_.below(9)}};
        }
        const bool is_real =
            field.slot != Slot::boolean && field.slot != Slot::candle && field.slot != Slot::atom;
        if (is_level(field)) {
            if (kind_ == DocumentKind::pairs) return dice_.real(50, 150);
            return Json::Object{
                {"mul", Json::Object{{"lhs", dice_.one_of(levels)}, {"rhs", dice_.real(0.95, 1.05)}}}};
        }
        if (field.name == "sizing" && !dice_.one_in(3)) return dice_.real(0.1, 1.2);
        if (is_real && dice_.one_in(8)) return record(depth);
        if (is_real && (depth == 0 || dice_.one_in(3))) return price();
        const auto tags = expression_tags();
        while (true) {
            const Tag& tag = *dice_.one_of(tags);
            const bool is_known = tag.yields.rule == Yields::always;
            const auto wanted = admitted(field.slot);
            const bool fits = !is_known || wanted.empty() || std::ranges::count(wanted, tag.yields.type);
            const bool is_leaf = tag.form.fields().empty();
            if (!fits || (depth == 0 && !is_leaf && !dice_.one_in(20))) continue;
            return Json::Object{{std::string(tag.name), body(tag, depth ? depth - 1 : 0)}};
        }
    }

    const char* books() {
        return kind_ == DocumentKind::portfolio && dice_.one_in(2) ? "portfolio_book" : "strategy_book";
    }

    // What a strategy has made.
    Json record(std::size_t depth) {
        const std::string_view name = dice_.one_of(records);
        const Tag& tag = **std::ranges::find(expression_tags(), name, &Tag::name);
        return Json::Object{{std::string(name), body(tag, depth)}};
    }

    // In a pair, each has to name its leg.
    Json price() {
        const char* field = dice_.one_of(prices);
        if (names_hours_) return Json::Object{{field, Json::Object{{"source", hours()}}}};
        if (kind_ != DocumentKind::pairs) return field;
        const Json leg = Json::Object{{"pick", Json::Object{{"symbol", dice_.one_of(symbols)}}}};
        return Json::Object{{field, Json::Object{{"source", leg}}}};
    }

    static constexpr const char
        *prices[] = {"close", "high", "low", "open"},
        *levels[] = {"close", "entry", "peak"}, *symbols[] = {"BTC", "ETH"}, *names[] = {"rate", "calm"},
        *records[] = {"equity",       "drawdown",          "return_per_bar",    "trade_pnl",
                      "trade_return", "drawdown_throttle", "equity_vol_target", "fractional_kelly"};
    static constexpr double numbers[] = {0.02, 0.5, 0.9, 1.0, 2.0, 30.0, 100.0};

    Dice& dice_;
    DocumentKind kind_;
    bool names_hours_;
};

RandomDocument random_document(Dice& dice, bool names_hours) {
    const DocumentKind kind = dice.one_in(6) ? DocumentKind::portfolio : dice.one_of(kinds);
    static const ColumnsPtr known = std::make_shared<const SeriesColumns>(columns);
    Writer writer(dice, kind, names_hours);
    while (true) {
        Json json = writer.document();
        if (kind == DocumentKind::single && dice.one_in(8)) {
            const RecordRow& preset = dice.one_of(preset_rows()).fields;
            json = Json::Object{{std::string(preset.name), writer.body(preset.fields, 0)}};
        }
        Result<StrategyDocument> document = StrategyDocument::read(json, kind, {});
        if (document && document->build(known, 1.0)) return {std::move(*document), json.write()};
    }
}

}  // namespace

RandomDocument random_document(Dice& dice) { return random_document(dice, false); }
RandomDocument random_document_of_hours(Dice& dice) { return random_document(dice, true); }

std::vector<Snapshot> random_market(Dice& dice, std::size_t count) {
    struct Asset {
        Symbol symbol;
        double price;
    };
    Asset assets[] = {{Symbol("BTC"), 100.0}, {Symbol("ETH"), 10.0}};
    std::vector<Snapshot> bars(count);
    for (std::size_t i = 0; i < count; ++i) {
        const Timestamp time{static_cast<std::int64_t>(1'700'000'000'000 + 3'600'000 * i)};
        for (Asset& asset : assets) {
            const double open = asset.price * dice.real(0.99, 1.01), close = open * dice.real(0.96, 1.042);
            asset.price = close;
            if (i > 0 && dice.one_in(20)) continue;
            Atom atom{Candle{open, std::max(open, close) * dice.real(1, 1.02),
                             std::min(open, close) * dice.real(0.98, 1), close, dice.real(1, 9)},
                      {},
                      {}};
            if (dice.one_in(40)) atom.candle->close = std::nan("");
            if (dice.one_in(40)) atom.candle->high = std::nan("");
            if (i > 0 && dice.one_in(60)) atom.candle.reset();
            if (!dice.one_in(10)) atom.time = time;
            if (i == 0 || !dice.one_in(10)) {
                atom.overlays.emplace(columns,
                                      std::vector<OverlayCell>{dice.real(-0.01, 0.01), dice.one_in(2)});
            }
            bars[i].push(asset.symbol, StreamId("1h"), std::move(atom));
        }
    }
    return bars;
}

Snapshot day_of(std::span<const Snapshot> hours) {
    Snapshot day;
    for (const char* name : {"BTC", "ETH"}) {
        const Symbol symbol(name);
        std::optional<Candle> whole;
        for (const Snapshot& bar : hours) {
            const Candle* hour = bar.bar_of(symbol);
            if (!hour) continue;
            if (!whole) whole = *hour;
            whole->high = std::fmax(whole->high, hour->high);
            whole->low = std::fmin(whole->low, hour->low);
            whole->close = hour->close;
        }
        if (whole) day.push(symbol, StreamId("1d"), {whole, {}, {}});
    }
    return day;
}

std::vector<Snapshot> market_with_days(Dice& dice, std::size_t count) {
    std::vector<Snapshot> bars;
    for (Snapshot& hour : random_market(dice, count)) {
        bars.push_back(std::move(hour));
        if (bars.size() % 7 == 6) bars.push_back(day_of(std::span(bars).last(6)));
    }
    return bars;
}

std::vector<Snapshot> even_market(Dice& dice, std::size_t count) {
    std::vector<Snapshot> even;
    for (Snapshot& bar : random_market(dice, count)) {
        const auto is_whole = [](const Snapshot::Entry& entry) {
            return entry.atom.candle && std::isfinite(entry.atom.candle->close);
        };
        if (bar.size() < 2 || !std::ranges::all_of(bar.entries(), is_whole)) continue;
        const Timestamp time{3'600'000 * static_cast<std::int64_t>(even.size())};
        for (Snapshot::Entry& entry : bar.own_entries()) entry.atom.time = time;
        even.push_back(std::move(bar));
    }
    return even;
}

}  // namespace torvex
