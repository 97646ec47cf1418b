/*
 * Turns short texts into documents, hands them to a Reader and compares one string per case: the
 * expression written back with its defaults, or the text of the error. The `shown` overloads call
 * each other to write nested expressions, records and lists, and `read` folds success and failure
 * into that one string. Cases with placeholders go through `checked`, where binding and reading
 * share one Holes, whose findings are looked at once both are done. The last test asks
 * `slot_demands` directly which types the slots of a tag accept.
 */
#include "spec/language/reader.h"

#include "spec/document/placeholders.h"
#include "spec/document_text.h"

namespace torvex {
namespace {

// An expression written out in full, defaults and all.
std::string shown(const Json& value) { return value.write(); }
// Declared ahead of its body because the vector overload and the visitor below call it for the
// parts they hold, and those parts lead back to them. A Json or a vector does not end up here:
// overload resolution prefers the plain function and the more specialised template.
std::string shown(const auto& part);
// Writes a list in brackets, so `cases` with one entry shows as `[MatchCase {...}]` and an empty
// list as `[]`.
template <class Part>
std::string shown(const std::vector<Part>& parts) {
    std::vector<std::string> items;
    for (const Part& part : parts) items.push_back(shown(part));
    return "[" + joined(items, ", ") + "]";
}
// Pairs the value at index i with the field at index i, so it relies on `values()` following the
// order of `fields()` and being no longer. Defaults appear as well, which is how `macd_line` shows
// `fast: 12` without the text having said so.
std::string shown(std::string_view name, const Written& written) {
    std::vector<std::string> items;
    for (std::size_t i = 0; i < written.values().size(); ++i) {
        // The visitor picks the overload for whatever the value holds: plain Json, another
        // expression, a record or a list of these. This is where the recursion goes down.
        const std::string value = std::visit([](const auto& held) { return shown(held); }, written.values()[i]);
        items.push_back(fill("{}: {}", written.fields()[i].name, value));
    }
    // Without values the braces are left out, so `peak` shows as its bare name. The same happens
    // to `ema` when a placeholder takes the place of its whole body, since no field is read then.
    return std::string(name) + (items.empty() ? "" : " {" + joined(items, ", ") + "}");
}
// Handles both kinds of pointer: an expression takes its name from its tag, a record such as
// MatchCase from its row. The pointer is dereferenced unchecked, so it must not be null.
std::string shown(const auto& part) {
    // `decltype` of a parameter gives its declared type, so the comparison has to spell out the
    // const and the reference. Compared with plain `NodePtr` it would be false for expressions
    // too.
    if constexpr (std::is_same_v<decltype(part), const NodePtr&>) {
        return shown(part->tag().name, *part);
    } else {
        return shown(part->row().name, *part);
    }
}

// Takes the reader from the caller so that `checked` can pass one that is tied to its Holes.
std::string read(const Json& value, const Reader& reader) {
    const Result<NodePtr> node = reader.expression(value);
    return node ? shown(*node) : node.error().text();
}
// Reads as loading does, with no Holes, so these texts must not rely on placeholders being filled
// in.
std::string read(std::string_view text) { return read(document(text), Reader()); }

// Each row lists spellings that must end in the same expression. A bare number, text or list
// becomes a `value`, quotes keep `'70'` a string, and `!equal_weight 4` is worked out while
// reading, to 1 / 4 = 0.25. `daily` is short for `changed` over `day`, and whatever body it is
// given is dropped.
TEST(Reader, TakesEverySpelling) {
    const std::string close = "close {source: null}";
    const struct {
        std::vector<const char*> spellings;
        std::string expression;
    } rows[] = {
        {{"3", "!value 3", "{value: 3.0}"}, "value {value: 3.0}"},
        {{"true"}, "value {value: true}"},
        {{"BTCUSDT", "!value BTCUSDT"}, R"(value {value: "BTCUSDT"})"},
        {{"'70'", "!value '70'"}, R"(value {value: "70"})"},
        {{"[1, 2.5]"}, "value {value: [1.0,2.5]}"},
        {{"[]"}, "value {value: []}"},
        {{"''"}, R"(value {value: ""})"},
        {{"close", "!close", "!close {}", "{close: null}", "{close: {source: null}}", "{'!close': {}}"}, close},
        {{"peak", "!peak", "!peak {}"}, "peak"},
        {{"macd_line"}, "macd_line {fast: 12, slow: 26, signal: 9, source: " + close + "}"},
        {{"{keltner_upper: {multiplier: 3}}"},
         "keltner_upper {ema_period: 20, atr_period: 10, multiplier: 3.0, source: " + close +
             ", candle_source: current {source: null}}"},
        {{"!log {base: 10}"}, "log {source: " + close + ", base: 10.0}"},
        {{"!equal_weight 4", "{equal_weight: 4}"}, "value {value: 0.25}"},
        {{"daily", "!daily {any: thing}", "!changed {source: day}", "!changed {day: {}}"},
         "changed {source: day {source: null}}"},
        {{"!unstable {close: {}}", "!unstable {source: !close }", "{unstable: close}"},
         "unstable {source: " + close + "}"},
        {{"!all [true, never]"}, "all {item: [value {value: true}, never]}"},
        {{"!gt {lhs: 1, rhs: 2, epsilon: null}", "!gt {rhs: 2, lhs: 1}"},
         "gt {lhs: value {value: 1.0}, rhs: value {value: 2.0}, epsilon: null}"},
        {{"!match {on: close, cases: [{when: 1, value: 2}], default: 0}"},
         "match {on: " + close +
             ", cases: [MatchCase {when: 1.0, value: value {value: 2.0}}], default: value {value: 0.0}}"},
    };
    for (const auto& row : rows) {
        // The spelling goes into the failure message because several of them share one row.
        for (const char* spelling : row.spellings) EXPECT_EQ(read(spelling), row.expression) << spelling;
    }
}

// A fault is led by the tags on the way down to it: with `!sma {}` as the source of `!ema`, the
// text begins `!ema > !sma >`. Numbers are not converted to please a field: 14.0 is refused as a
// period although it is whole, and the quoted '70' is refused as a level.
TEST(Reader, SaysWhatIsWrongAndWhere) {
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"ema", "!ema > missing field `period`"},
        {"!ema {source: !sma {}, period: 3}", "!ema > !sma > missing field `period`"},
        {"!ema {length: 3}", "!ema > unknown field `length`, expected `period` or `source`"},
        {"!pick {symbols: 3}", "!pick > unknown field `symbols`, expected one of `symbol`, `freq`, `stream`"},
        {"!ema {period: 0}", "!ema > invalid value: integer `0`, expected a positive integer"},
        {"!ema {period: 14.0}", "!ema > invalid type: floating point `14.0`, expected a positive integer"},
        {"!rsi {period: null}", "!rsi > invalid type: unit value, expected a positive integer"},
        {"!rsi {source: null}", "!rsi > invalid type: unit value, expected a tagged value"},
        {"!above {source: close, level: '70'}", "!above > invalid type: string \"70\", expected f64"},
        {"!above {source: close, level: NaN}", "!above > invalid type: string \"NaN\", expected f64"},
        {"!pick {symbol: 5}", "!pick > invalid type: integer `5`, expected a string"},
        {"!close 5", "!close > invalid type: integer `5`, expected struct variant"},
        {"!entry 5", "!entry > invalid type: integer `5`, expected unit"},
        {"!all", "!all > invalid type: map, expected a sequence"},
        {"!every 0", "!every > invalid value: integer `0`, expected a positive integer"},
        {"!not", "!not > invalid type: map, expected a tagged value"},
        {"{ema: 1, sma: 2}", "invalid type: map, expected a tagged value"},
        {"[1, a]", "invalid type: sequence, expected a tagged value"},
        {"!value [1, a]", "!value > !value list element 1: expected number, got string \"a\""},
        {"!value [1, inf]", "!value > !value list element 1: expected number, got string \"inf\""},
        {"!equal_weight 0", "!equal_weight: leg count must be strictly positive"},
        {"!equal_weight 2.0", "!equal_weight: expected a positive integer leg count, got 2.0"},
        {"!match {on: 1, default: 2, cases: [null]}", "!match > missing field `when`"},
        {"!match {on: 1, default: 2, cases: [3]}",
         "!match > invalid type: integer `3`, expected struct MatchCase"},
        // A wrapper passes on what is wrong with its `source`.
        {"!changed {source: !ema {}}", "!ema > missing field `period`"},
        {"!changed {ema: {}}", "!changed > !ema > missing field `period`"},
        {"!unstable {ema: {}}", "!unstable > unknown field `ema`, expected `source`"},
        // The faults of entries come in the order of their keys, and before what is missing.
        {"!correlation {rhs: !ema , period: x}",
         "!correlation > invalid type: string \"x\", expected a positive integer"},
        {"!correlation {rhs: 1}", "!correlation > missing field `lhs`"},
    };
    for (const auto& row : rows) EXPECT_EQ(read(row.text), row.fault) << row.text;
    // The message for an unknown tag lists the known ones, so just its start and its end are
    // compared. Taking the last name from `expression_tags()` lets the table grow without a change
    // here, as long as new names do not come between the first two.
    EXPECT_TRUE(
        read("!Close").starts_with("!Close > unknown variant `Close`, expected one of `close`, `high`, "));
    EXPECT_TRUE(read("!Close").ends_with(fill(", `{}`", expression_tags().back()->name)));
}

// These faults concern what an expression produces, not how it is written. Some tags pass a type
// through: `!resample` over `close` counts as Real and is refused where a Candle is wanted, and
// `!unstable` over `time` counts as Time. A misspelt name such as `closse` is a valid string
// constant, hence the hint added to its message.
TEST(Reader, ChecksWhatEveryPlaceIsGiven) {
    const struct {
        const char *text, *fault;
    } rows[] = {
        {"!ema {period: 3, source: !gt {lhs: 1, rhs: 2}}",
         "!ema's `source` expects a Real source, but !gt produces Bool"},
        {"!add {lhs: closse, rhs: 1}",
         "!add's `lhs` expects a Real source, but !value produces Str — `closse` names no tag, so it was read "
         "as a string constant"},
        {"!eq {lhs: never, rhs: 1}", "!eq's `lhs` expects a Real or Str source, but !never produces Bool"},
        {"!changed current", "!changed's `source` expects a Bool or Real source, but !current produces Candle"},
        {"!any [never, entry]", "!any's `item` expects a Bool source, but !entry produces Real"},
        {"!match {on: 1, default: 2, cases: [{when: 1, value: true}]}",
         "!match's `case value` expects a Real source, but !value produces Bool"},
        {"!atr {source: !resample {every: 4, inner: close}}",
         "!atr's `source` expects a Candle source, but !resample produces Real"},
        {"!not {unstable: {source: time}}",
         "!not's `source` expects a Bool source, but !unstable produces Time"},
    };
    for (const auto& row : rows) EXPECT_EQ(read(row.text), row.fault) << row.text;
    // What cannot be told yet is left to the building.
    for (const char* text : {"!ema {period: 3, source: !get {key: x}}",
                             "!atr {source: !resample {every: 4, inner: !get {key: x}}}",
                             "!equity {source: !portfolio_book}", "!eq {lhs: a, rhs: b}"}) {
        // What `!get` produces is not known from the text, and a `!resample` around it inherits
        // that doubt, so reading has to let both pass. The text of the failure is printed if one
        // is refused after all.
        EXPECT_TRUE(Reader().expression(document(text))) << read(text);
    }
}

// Reading the wrapped expression again after a failure would read it 2^60 times.
TEST(Reader, ReadsWhatIsWrappedOnce) {
    // The innermost `ema` lacks its period, so the failure has to climb out through all 60
    // wrappers.
    std::string nested = "ema";
    for (int i = 0; i < 60; ++i) nested = "{changed: " + nested + "}";
    // Just the tail is compared, as the wrappers further out put their own tags in front.
    EXPECT_TRUE(read(nested).ends_with("!changed > !ema > missing field `period`"));
}

// The fields of a record say what they want: those of a side, for one.
TEST(Reader, ReadsRecords) {
    // `enter` must be given and must be boolean, while `stop_loss` may be left out or null and
    // must be real otherwise.
    static constexpr WrittenField fields[] = {
        {"enter", FieldType::typed_node, Omitted::required, {}, Slot::boolean},
        {"stop_loss", FieldType::typed_node, Omitted::absent, {}, Slot::real}};
    // Static, so that the lambda below can use it without a capture.
    static constexpr RecordRow side{"SideSpec", fields};
    const auto read_side = [](const char* text) {
        const Result<RecordPtr> node = Reader().record(side, document(text));
        return node ? shown(*node) : node.error().text();
    };
    EXPECT_EQ(read_side("{enter: never, stop_loss: null}"), "SideSpec {enter: never, stop_loss: null}");
    // Two things are wrong here, and the type of `enter` is reported rather than the unknown
    // `foo`, which comes later in key order.
    EXPECT_EQ(read_side("{enter: 1, foo: 2}"),
              "!value produces Real, but a Bool-valued expression is required here");
    EXPECT_EQ(read_side("{exit: 1}"), "unknown field `exit`, expected `enter` or `stop_loss`");
    // A null is read as a record without entries, so the complaint is about the missing `enter`. A
    // list, in the next case, is refused for its type.
    EXPECT_EQ(read_side("~"), "missing field `enter`");
    EXPECT_EQ(read_side("[1]"), "invalid type: sequence, expected struct SideSpec");
}

// --- placeholders -----------------------------------------------------------------------------------------

struct Checked {
    // What was read, or the text of the error that stopped the reading.
    std::string expression;
    std::string demands;  // "FAST number, X symbol expression"
    // False in the rows where a placeholder takes the place of an expression or of a whole body,
    // true where it fills in a number, a text or a list.
    bool is_enough;
};
// The order matters: binding puts marks into the document for the parameters without a value,
// reading then records in the same Holes what each place wanted of them, and the findings are
// complete after that. The bound result is dereferenced unchecked, so the text must be one that
// binds.
Checked checked(std::string_view text) {
    Holes holes;
    const Json value = *bind_params_for_check(document(text), {}, holes);
    const std::string expression = read(value, Reader(&holes));
    std::vector<std::string> found;
    // Findings come sorted by name and not as written: the `!pick` row mentions S, F and T but
    // lists F, S, T.
    for (const auto& [hole, finding] : holes.findings()) {
        std::string line = hole.name;
        // A placeholder that no place has asked for yet adds nothing and leaves its bare name.
        // That is the `N` in the row where reading stops at the unknown `length`.
        for (const Demand demand : finding.used) line += " " + std::string(demand_name(demand));
        found.push_back(line);
    }
    return {expression, joined(found, ", "), holes.leave_enough_to_build()};
}

// What is read for a placeholder depends on its place. `!sma` reads a period of 2 where `!rsi`
// reads 14, and `equal_weight` reads a count of 2 and so gives 1 / 2 = 0.5. In the place of an
// expression the mark itself is kept inside a `value`. One name can meet several demands: X serves
// as `epsilon` and as `lhs`, and both are listed.
TEST(Reader, StandsInForPlaceholdersInACheck) {
    const struct {
        const char *text, *expression, *demands;
        bool is_enough;
    } rows[] = {
        {"!sma {period: !param N}", "sma {period: 2, source: close {source: null}}", "N number", true},
        {"!rsi {period: !param N}", "rsi {period: 14, source: close {source: null}}", "N number", true},
        {"{every: !param N}", "every {every: 2}", "N number", true},
        {"!pick {symbol: !param S, freq: !param F, stream: !param T}",
         R"(pick {symbol: "__torvex_hole__", freq: "1d", stream: ""})", "F frequency, S symbol, T string",
         true},
        {"!gt {lhs: !param X, rhs: 1, epsilon: !param X}",
         R"(gt {lhs: value {value: {"__torvex_param_hole__":"X"}}, rhs: value {value: 1.0}, epsilon: 1.0})",
         "X number expression", false},
        {"{all: !param L}", "all {item: []}", "L list", true},
        {"[1, !param W]", "value {value: [1.0,1.0]}", "W number", true},
        {"{equal_weight: !param N}", "value {value: 0.5}", "N number", true},
        {"{value: !param V}", R"(value {value: {"__torvex_param_hole__":"V"}})", "V expression", false},
        // In place of a whole body there is nothing left to read.
        {"{ema: !param B}", "ema", "B table", false},
        {"{never: !param B}", "never", "B table", false},
        {"!match {on: 1, cases: [!param C], default: 2}",
         "match {on: value {value: 1.0}, cases: [MatchCase], default: value {value: 2.0}}", "C table", false},
        {"!undefined", R"(value {value: {"__torvex_undefined_hole__":""}})", " expression", false},
        // Faults elsewhere are still told, and checks agree with loading but for one text.
        {"!sma {period: !param N, length: 3}", "!sma > unknown field `length`, expected `period` or `source`",
         "N", true},
        {"!gt 3", "!gt > invalid type: integer `3`, expected struct variant NodeSpecRaw::Gt", "", true},
        {"!bb_upper 3", "!bb_upper > invalid type: integer `3`, expected struct variant NodeSpecRaw::BbUpper",
         "", true},
        {"!entry {a: 1}", "!entry > invalid type: map, expected unit", "", true},
    };
    for (const auto& row : rows) {
        const Checked found = checked(row.text);
        EXPECT_EQ(found.expression, row.expression) << row.text;
        EXPECT_EQ(found.demands, row.demands) << row.text;
        // Compared apart from the demands, since the same demand can go either way: a reading that
        // fails may still leave enough to build.
        EXPECT_EQ(found.is_enough, row.is_enough) << row.text;
    }
}

// A root has to be a series. A bare text is taken as the symbol of a `pick`, and a field given as
// null stays in the result, while an expression that yields Real is refused.
TEST(Reader, TakesASeriesAsRoot) {
    const auto root = [](const char* text) { return outcome(Reader().root(document(text))); };
    EXPECT_EQ(root("BTC"), R"({"pick":{"symbol":"BTC"}})");
    EXPECT_EQ(root("!pick {freq: null}"), R"({"pick":{"freq":null}})");
    EXPECT_EQ(root("!ema {period: 3}"),
              "`root:` must name a series, but this expression yields Real — a root is the bar every "
              "`source:`-omitted leaf reads");
    // A placeholder for the whole root is accepted and counted as a symbol, just as a bare text
    // would be. The call to `root` has to come before the next line, because it records the
    // finding that `begin()` reads.
    Holes holes;
    EXPECT_TRUE(Reader(&holes).root(hole(Origin::param, "SERIES")));
    EXPECT_EQ(holes.findings().begin()->second.demanded(), std::vector{Demand::symbol});
}

// --- the table --------------------------------------------------------------------------------------------

TEST(SlotDemands, FollowTheTable) {
    // Writes each slot with the types it accepts. A slot that takes any type has an empty list and
    // shows as its name alone, like `inner` of `resample`.
    const auto demands = [](std::string_view tag) {
        std::vector<std::string> slots;
        for (const auto& [slot, types] : slot_demands(tag)) {
            std::string line(slot);
            for (const PayloadType type : types) line += " " + std::string(type_name(type));
            slots.push_back(line);
        }
        return joined(slots, ", ");
    };
    // The leading `!` is optional, but just one is taken off, so `!!ema` further down is unknown.
    EXPECT_EQ(demands("!ema"), "source Real");
    EXPECT_EQ(demands("keltner_middle"), "source Real, candle_source Candle");
    EXPECT_EQ(demands("match"), "on Real Str, default Real, case value Real");
    EXPECT_EQ(demands("changed"), "source Bool Real");
    EXPECT_EQ(demands("resample"), "source Candle, inner");
    // No demands come back both for known tags without a slot to report and for names that are no
    // tag, so an empty answer does not tell the two apart.
    for (const char* tag :
         {"peak", "pick", "equity", "drawdown_throttle", "sharpe", "daily", "!!ema", "nonsense"}) {
        EXPECT_EQ(demands(tag), "") << tag;
    }
}

}  // namespace
}  // namespace torvex
