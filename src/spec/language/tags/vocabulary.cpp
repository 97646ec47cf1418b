// What documents hold beside expressions, and the words for schedules, which stand for expressions.
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Lists the words that documents use beside ordinary expressions: rules to select, declare and
// weigh symbols, rebalancing policies, load-time placeholders and calendar schedules. The builder
// in these rows is empty, so the table supplies names, accepted shapes and help, and the meaning
// is applied elsewhere, for some words by rewriting them at load. Fields and forms that several
// rows or spellings need are constants above the table, and a row points to its second spelling by
// address. `kNothing` and `kSelection` differ only in their label.
constexpr Yields kNothing{Yields::when_built, {}, "none"}, kSelection{Yields::when_built, {}, "selection"};
// The default is written as a document would have it, so leaving `of` out and writing `of:
// !everything` mean the same. As the field takes a selection, rules nest: a `!top_bottom` of 2 and
// 2 within a `!threshold` ranks just the symbols that the threshold lets through.
constexpr WrittenField kWithin{"of", FieldType::selection, "!everything",
                               "Inner rule to rank within; defaults to the full universe (`!everything`)."};
// Three fields shared by the mapped spellings of `!param` and `!slot`, so their help cannot drift
// apart. Only the key is required. `default` has the type `other` because the value may be a whole
// tree, such as an expression, and its real type depends on where the placeholder stands.
constexpr WrittenField kKey{"key", FieldType::str, Omitted::required,
                            "The placeholder's name, as `params` has it."},
    kDefault{
        "default", FieldType::other, Omitted::absent,
        "The value where `params` has none: any value tree, not just a scalar. Without a default the "
        "placeholder is **required**, and one without a value is an error at load; `check_spec` tells what it "
        "has to be. Checked against `type:` like any supplied value."},
    kType{"type", FieldType::str, Omitted::absent,
          "The value's declared type — `string`, `numeric`, `integer` or `bool`. The value is brought to it "
          "(`123` reaches a `symbol:` as the string `\"123\"`) or refused (`3.5` under `integer`). Omitted — "
          "or written `type: null` — the value keeps the type that it has."};
// `!equal_weight 4` is the constant 0.25. The bare word gets there another way: four children have
// 1.0 each, the sum is 4, and normalising gives each 0.25. The positive type of the count keeps
// 1/N from dividing by zero.
constexpr Form kCounted{
    Form::newtype,
    {{"count", FieldType::positive_uint, Omitted::required, {}}},
    "The sizing spelling, and a different tag entirely in meaning: `!equal_weight <N>` is `!value <1/N>`, a "
    "constant fraction for a known leg count, and is accepted wherever a node is. The bare form is `!value "
    "1.0` and only means anything in a portfolio's `weights:`, where every child's 1.0 normalises to 1/N at "
    "rebalance."};
// The bare spelling is a path alone and has no place for values. With this one a fragment that
// holds `!param N` can be imported twice, with `N: 10` and `N: 20`, and gives two different
// children. A name not given here is still looked up in the `params` of the whole document.
constexpr Form kImportWithParams{
    Form::map,
    {{"path", FieldType::str, Omitted::required,
      "The document to splice in, resolved against the importing document's own directory."},
     {"params", FieldType::other, Omitted::absent,
      "A `NAME: value` mapping, which gives the imported document's own `!param` placeholders their values "
      "**first**. Others take theirs from the `params` of the whole, so one document can be imported N times "
      "with N parameterizations."}},
    "The only spelling that can carry inline `params:` — the shape a portfolio-of-strategies document needs, "
    "where the same fragment is imported once per child with different values."};
// `!param { key: N, default: 14 }` gives 14 where `params` has no `N`, and the supplied value
// where it has one. The bare `!param N` is an error at load in the first case.
constexpr Form kParamWithDefault{
    Form::map,
    {kKey, kDefault, kType},
    "The only spelling that can carry a `default:`. The bare form is exactly `{ key: NAME }` — always "
    "required, never defaulted."};
// Has the same fields as the form for `!param`, but carries the word `template`, as does the bare
// form in the `slot` row. Slots have names only in rules for many symbols and in portfolio
// weights; the forms of `!param`, which is legal in any value position, carry no such word.
constexpr Form kSlotWithDefault{
    Form::map,
    {kKey, kDefault, kType},
    "The only spelling that can carry a `default:`, for where nothing has that name.",
    "template"};

constexpr Tag kTags[] = {
    Tag("everything", {}, selection, "basket selection", kSelection, Form(Form::unit),
        "The leaf: every scored symbol eligible for either side (the full universe). The implicit `of:` "
        "default; rarely written explicitly."),
    Tag("top_bottom", {}, selection, "basket selection", kSelection,
        {{"longs", FieldType::uint, Omitted::required, "Number of top-ranked symbols to hold long."},
         {"shorts", FieldType::uint, Omitted::required, "Number of bottom-ranked symbols to hold short."},
         kWithin},
        "Take the `longs` highest-scoring symbols long, the `shorts` lowest-scoring short — ranked within "
        "`of` (default the full universe)."),
    Tag("threshold", {}, selection, "basket selection", kSelection,
        {{"long_min", FieldType::number, Omitted::required, "Minimum score to hold a symbol long."},
         {"short_max", FieldType::number, Omitted::required, "Maximum score to hold a symbol short."},
         kWithin},
        "Long every symbol scoring at/above `long_min`; short at/below `short_max` — applied within `of` "
        "(default the full universe)."),
    Tag("quantile", {}, selection, "basket selection", kSelection,
        {{"long_q", FieldType::number, Omitted::required,
          "Top score-quantile held long, a fraction in `[0, 1]`."},
         {"short_q", FieldType::number, Omitted::required,
          "Bottom score-quantile held short, a fraction in `[0, 1]`."},
         kWithin},
        "Long the top `long_q` fraction, short the bottom `short_q` — of those that `of` selects for each "
        "side (default the full universe)."),
    Tag("all_of", {}, universe, "basket universe", kNothing,
        Form(Form::seq, {{"symbols", FieldType::symbol_list, Omitted::required, {}}}),
        "Strict declared universe: every listed symbol must be present on every bar, and a bar without one "
        "ends the run. Trading begins once all of them have a score."),
    Tag("any_of", {}, universe, "basket universe", kNothing,
        Form(Form::seq, {{"symbols", FieldType::symbol_list, Omitted::required, {}}}),
        "Lax declared universe: only the listed symbols are traded, on the bars that have them."),
    Tag("fixed", {}, weighting, "portfolio weighting", kNothing,
        Form(Form::seq, {{"weights", FieldType::number_list, Omitted::required, {}}}, {}, "portfolio_weights"),
        "Portfolio `weights:` sugar. `!fixed [w0, w1, …]` assigns a literal weight per child by position; "
        "rewritten to `!value [w0, w1, …]` (per-child indexed) at load."),
    Tag("equal_weight", {}, weighting, "portfolio weighting", kNothing,
        Form(Form::unit, {}, {}, "portfolio_weights"),
        "Equal-weight sugar. Bare `!equal_weight` in a portfolio's `weights:` is `!value 1.0` (each child "
        "normalises to 1/N at rebalance); as sizing, `!equal_weight <N>` is `!value <1/N>`.",
        "0.46", &kCounted),
    Tag("proportional", {}, policy, "portfolio rebalancing", kNothing, Form(Form::unit),
        "A child that must give up more than its cash takes the same share off each of its positions."),
    Tag("largest_first", {}, policy, "portfolio rebalancing", kNothing, Form(Form::unit),
        "A child that must give up more than its cash closes its largest positions first."),
    Tag("import", {}, document, "load-time placeholders", kNothing,
        Form(Form::newtype, {{"path", FieldType::str, Omitted::required, {}}}),
        "Document composition. `!import <path>` puts another document in its place at load time (the `!import "
        "{ path, params }` form gives it values of its own). It reads no files outside `import_root`, or else "
        "`base_dir` — and none at all where imports are off.",
        "0.46", &kImportWithParams, true),
    Tag("param", {}, document, "load-time placeholders", kNothing,
        Form(Form::newtype, {{"key", FieldType::str, Omitted::required, {}}}),
        "Load-time substitution placeholder, legal in any value position — an expression slot, a scalar field "
        "like `period:`, a string field like `symbol:`, a list element. Replaced from the "
        "`params:` table before the typed parse.",
        "0.46", &kParamWithDefault),
    Tag("slot", {}, document, "load-time placeholders", kNothing,
        Form(Form::newtype, {{"key", FieldType::str, Omitted::required, {}}}, {}, "template"),
        "What is different for each symbol or child: `!slot SYM` is the symbol, `!slot CHILD_NAME` and `!slot "
        "CHILD_INDEX` tell the children of a portfolio apart. Unlike `!param` it is **not** legal everywhere: "
        "only the rules for many symbols and a portfolio's `weights:` have such names.",
        "0.46", &kSlotWithDefault),
    Tag("undefined", {}, document, "load-time placeholders", kNothing, Form(Form::unit, {}, {}, "internal"),
        "Stands for a `!slot` / `!param` without a value while a document is checked. Never written by hand — "
        "a document that has one is refused at run."),
    Tag("hourly", {}, predicate, "calendar", kBool, Form(Form::unit),
        "Fires on the bar where the wall-clock hour rolls over — sugar for `!changed { source: !hour }`, "
        "lowered at load. Needs bar `time`; like every edge it is `None` through warm-up, so a rollover "
        "coincident with the first bar is not an event."),
    Tag("daily", {}, predicate, "calendar", kBool, Form(Form::unit),
        "Fires on the bar where the day of month rolls over — sugar for `!changed { source: !day }`, lowered "
        "at load. Needs bar `time`; like every edge it is `None` through warm-up, so a rollover coincident "
        "with the first bar is not an event."),
    Tag("weekly", {}, predicate, "calendar", kBool, Form(Form::unit),
        "Fires on the bar where the ISO week number rolls over — sugar for `!changed { source: !week_of_year "
        "}`, lowered at load. Needs bar `time`; like every edge it is `None` through warm-up, so a rollover "
        "coincident with the first bar is not an event."),
    Tag("monthly", {}, predicate, "calendar", kBool, Form(Form::unit),
        "Fires on the bar where the month rolls over — sugar for `!changed { source: !month }`, lowered at "
        "load. Needs bar `time`; like every edge it is `None` through warm-up, so a rollover coincident with "
        "the first bar is not an event."),
    Tag("quarterly", {}, predicate, "calendar", kBool, Form(Form::unit),
        "Fires on the bar where the quarter rolls over — sugar for `!changed { source: !quarter }`, lowered at "
        "load. Needs bar `time`; like every edge it is `None` through warm-up, so a rollover coincident with "
        "the first bar is not an event."),
    Tag("annually", {}, predicate, "calendar", kBool, Form(Form::unit),
        "Fires on the bar where the year rolls over — sugar for `!changed { source: !year }`, lowered at load. "
        "Needs bar `time`; like every edge it is `None` through warm-up, so a rollover coincident with the "
        "first bar is not an event."),
};

}  // namespace

// Gives out the rows in the order written, as a view of static data. Whoever walks this table has
// to allow for the empty builders, which the rows here have in common.
std::span<const Tag> vocabulary_tags() { return kTags; }

}  // namespace torvex
