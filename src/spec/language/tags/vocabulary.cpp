// What documents hold beside expressions, and the words for schedules, which stand for expressions.
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

constexpr Yields kNothing{Yields::when_built, {}, "none"}, kSelection{Yields::when_built, {}, "selection"};
constexpr WrittenField kWithin{"of", FieldType::selection, "!everything",
                               "Inner rule to rank within; defaults to the full universe (`!everything`)."};
constexpr WrittenField kKey{
    "key", FieldType::str, Omitted::required,
    "The placeholder's name — what a `--params NAME=…` term (or the driver's per-symbol binding) is matched "
    "against."},
    kDefault{
        "default", FieldType::other, Omitted::absent,
        "The value to fall back to when the name is unset. Any value tree, not just a scalar. Omitting it "
        "makes the placeholder **required**: an unset one is an error at load (`torvex check` holds it as a "
        "typed hole instead). Checked against `type:` like any supplied value."},
    kType{"type", FieldType::str, Omitted::absent,
          "The value's declared type — `string`, `numeric`, `integer` or `bool`. The resolved value is coerced "
          "to it (`--params SYM=123` reaches a `symbol:` slot as the string `\"123\"`) or refused naming the "
          "placeholder (`--params FAST=3.5` under `integer`). Omitted — or written `type: null` — the value "
          "keeps whatever type the `--params` / YAML parse heuristics gave it, which is how every placeholder "
          "behaved before this key existed. Under `torvex check` a declaration is what the unresolved "
          "placeholder reports as needing, and a position demanding a different type is a hard error."};
constexpr Form kCounted{
    Form::newtype,
    {{"count", FieldType::positive_uint, Omitted::required, {}}},
    "The sizing spelling, and a different tag entirely in meaning: `!equal_weight <N>` lowers to `!value "
    "<1/N>`, a constant fraction for a known leg count, and is accepted wherever a node is. The bare form "
    "lowers to `!value 1.0` and only means anything in a portfolio `weights:` template, where every child's "
    "1.0 normalises to 1/N at rebalance."};
constexpr Form kImportWithParams{
    Form::map,
    {{"path", FieldType::str, Omitted::required,
      "The document to splice in, resolved against the importing document's own directory."},
     {"params", FieldType::other, Omitted::absent,
      "A `NAME: value` mapping the imported subtree's own `!param` placeholders resolve against **first**. A "
      "key not listed here falls through to the outer document's `--params` pass, so one fragment can be "
      "imported N times with N parameterizations."}},
    "The only spelling that can carry inline `params:` — the shape a portfolio-of-strategies document needs, "
    "where the same fragment is imported once per child with different values."};
constexpr Form kParamWithDefault{
    Form::map,
    {kKey, kDefault, kType},
    "The only spelling that can carry a `default:`. The bare form is exactly `{ key: NAME }` — always "
    "required, never defaulted."};
constexpr Form kSlotWithDefault{
    Form::map,
    {kKey, kDefault, kType},
    "The only spelling that can carry a `default:` — what a template falls back to when the driver doesn't "
    "bind that name.",
    "template"};

constexpr Tag kTags[] = {
    Tag("everything", {}, selection, "basket selection", kSelection, Form(Form::unit),
        "The leaf: every scored symbol eligible for either side (the full universe). The implicit `of:` "
        "default; rarely written explicitly."),
    Tag("top_bottom", {}, selection, "basket selection", kSelection,
        {{"longs", FieldType::uint, Omitted::required, "Number of top-ranked symbols to hold long."},
         {"shorts", FieldType::uint, Omitted::required, "Number of bottom-ranked symbols to hold short."},
         kWithin},
        "Take the `longs` highest-scoring symbols long, the `shorts` lowest-scoring short — ranked within of "
        "(default the full universe). See top_bottom."),
    Tag("threshold", {}, selection, "basket selection", kSelection,
        {{"long_min", FieldType::number, Omitted::required, "Minimum score to hold a symbol long."},
         {"short_max", FieldType::number, Omitted::required, "Maximum score to hold a symbol short."},
         kWithin},
        "Long every symbol scoring at/above `long_min`; short at/below `short_max` — applied within of "
        "(default the full universe). See threshold."),
    Tag("quantile", {}, selection, "basket selection", kSelection,
        {{"long_q", FieldType::number, Omitted::required,
          "Top score-quantile held long, a fraction in `[0, 1]`."},
         {"short_q", FieldType::number, Omitted::required,
          "Bottom score-quantile held short, a fraction in `[0, 1]`."},
         kWithin},
        "Long the top `long_q` fraction, short the bottom `short_q` — of of's per-side candidate sets (default "
        "the full universe). See quantile."),
    Tag("all_of", {}, universe, "basket universe", kNothing,
        Form(Form::seq, {{"symbols", FieldType::symbol_list, Omitted::required, {}}}),
        "Strict declared universe: every listed symbol must be present on every bar (absence panics); "
        "readiness gates on all listed symbols scoring `Some`. Wraps AllOf."),
    Tag("any_of", {}, universe, "basket universe", kNothing,
        Form(Form::seq, {{"symbols", FieldType::symbol_list, Omitted::required, {}}}),
        "Lax declared universe: restrict to the listed subset but silently skip absent or still-unready "
        "members. Wraps AnyOf."),
    Tag("fixed", {}, weighting, "portfolio weighting", kNothing,
        Form(Form::seq, {{"weights", FieldType::number_list, Omitted::required, {}}}, {}, "portfolio_weights"),
        "Portfolio `weights:` sugar. `!fixed [w0, w1, …]` assigns a literal weight per child by position; "
        "rewritten to `!value [w0, w1, …]` (per-child indexed) at load."),
    Tag("equal_weight", {}, weighting, "portfolio weighting", kNothing,
        Form(Form::unit, {}, {}, "portfolio_weights"),
        "Equal-weight sugar. Bare `!equal_weight` in a portfolio `weights:` template lowers to `!value 1.0` "
        "(each child normalises to 1/N at rebalance); as sizing, `!equal_weight <N>` lowers to `!value <1/N>`. "
        "Resolved before the typed parse.",
        "0.46", &kCounted),
    Tag("proportional", {}, policy, "portfolio rebalancing", kNothing, Form(Form::unit),
        "A child that must give up more than its cash takes the same share off each of its positions."),
    Tag("largest_first", {}, policy, "portfolio rebalancing", kNothing, Form(Form::unit),
        "A child that must give up more than its cash closes its largest positions first."),
    Tag("import", {}, document, "load-time placeholders", kNothing,
        Form(Form::newtype, {{"path", FieldType::str, Omitted::required, {}}}),
        "Document composition. `!import <path>` splices another YAML spec at load time (the `!import { path, "
        "params }` form passes inline params); resolved by `imports::resolve` before parse, confined to the "
        "loader's `base_dir` — or refused outright by a caller that disables imports.",
        "0.46", &kImportWithParams, true),
    Tag("param", {}, document, "load-time placeholders", kNothing,
        Form(Form::newtype, {{"key", FieldType::str, Omitted::required, {}}}),
        "Load-time substitution placeholder, legal in any value position — an expression slot, a scalar field "
        "like `period:`, a string field like `symbol:`, a list element. Replaced from the "
        "`params:` table before the typed parse.",
        "0.46", &kParamWithDefault),
    Tag("slot", {}, document, "load-time placeholders", kNothing,
        Form(Form::newtype, {{"key", FieldType::str, Omitted::required, {}}}, {}, "template"),
        "Build-time substitution placeholder. `!slot SYM` / `!slot CHILD_NAME` / `!slot CHILD_INDEX` is "
        "substituted per symbol or child by `slots::substitute` when a per-leg template is built. Unlike "
        "`!param` it is **not** legal everywhere: nothing substitutes it outside a deferred template body, so "
        "one written elsewhere is a parse error.",
        "0.46", &kSlotWithDefault),
    Tag("undefined", {}, document, "load-time placeholders", kNothing, Form(Form::unit, {}, {}, "internal"),
        "Internal check-mode stand-in for a not-yet-substituted `!slot` / `!param`, letting a `SpecTemplate` "
        "type-check with its placeholders held undefined. Never authored by hand — a document still carrying "
        "one is refused at run."),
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

std::span<const Tag> vocabulary_tags() { return kTags; }

}  // namespace torvex
