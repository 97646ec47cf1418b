#include "spec/language/tags/fields.h"

namespace torvex {
namespace {

using enum Kind;

constexpr TagField kTransformed{"source", FieldType::node, Omitted::required, "Series to transform (required).",
                                Slot::real};
constexpr TagField kAccumulated{"source", FieldType::node, Omitted::required,
                                "Series to accumulate (required).", Slot::real};

constexpr Tag kTags[] = {
    Tag("add", nullptr, operation, "arithmetic operators", kReal, {kLeft, kRight}, "Sum of `lhs` and `rhs`."),
    Tag("sub", nullptr, operation, "arithmetic operators", kReal, {kLeft, kRight}, "`lhs` minus `rhs`."),
    Tag("mul", nullptr, operation, "arithmetic operators", kReal, {kLeft, kRight},
        "Product of `lhs` and `rhs`."),
    Tag("div", nullptr, operation, "arithmetic operators", kReal, {kLeft, kRight},
        "`lhs` divided by `rhs` (`None` when `rhs` is zero)."),
    Tag("pow", nullptr, operation, "arithmetic operators", kReal,
        {{"lhs", FieldType::node, Omitted::required, "The base.", Slot::real},
         {"rhs", FieldType::node, Omitted::required, "The exponent.", Slot::real}},
        "`lhs` raised to the power `rhs`. Emits `None` where the result is not a finite real — a negative base "
        "at a fractional exponent, `0` to a negative power, or an overflow.",
        "0.69"),
    Tag("max", nullptr, operation, "pairwise extrema", kReal, {kLeft, kRight},
        "The larger of `lhs` and `rhs`, bar by bar. Not `!rolling_max`, which maximises one series over a window "
        "rather than two series against each other.",
        "0.69"),
    Tag("min", nullptr, operation, "pairwise extrema", kReal, {kLeft, kRight},
        "The smaller of `lhs` and `rhs`, bar by bar — the twin of `!max`.", "0.69"),
    Tag("clamp", nullptr, operation, "pairwise extrema", kReal,
        {{"source", FieldType::node, Omitted::required, "Series to bound (required).", Slot::real},
         {"lower", FieldType::node, Omitted::required, "Lower bound.", Slot::real},
         {"upper", FieldType::node, Omitted::required, "Upper bound.", Slot::real}},
        "`source` confined to `[lower, upper]` — `!min` of `!max`, spelled as one node because a bounded size is "
        "one idea. Both bounds are expressions, so a band can itself be computed. Inverted bounds (`lower` above "
        "`upper`) collapse to `upper` rather than erroring: that is what the composed form does, and it is the "
        "honest answer to a contradictory band.",
        "0.69"),
    Tag("abs", nullptr, operation, "arithmetic operators", kReal, {kTransformed}, "Absolute value of `source`.",
        "0.69"),
    Tag("sign", nullptr, operation, "arithmetic operators", kReal, {kTransformed},
        "Sign of `source`: `1` above zero, `-1` below, `0` at exactly zero.", "0.69"),
    Tag("sqrt", nullptr, operation, "arithmetic operators", kReal, {kTransformed},
        "Square root of `source`. Emits `None` on samples where the source is negative.", "0.69"),
    Tag("tanh", nullptr, operation, "arithmetic operators", kReal, {kTransformed},
        "Hyperbolic tangent of `source`, squashing any input into `(-1, 1)`. The bounded response a sizing "
        "expression wants: linear near zero, saturating past |x| ≈ 2, and smooth throughout — unlike a `!clamp`.",
        "0.69"),
    Tag("sigmoid", nullptr, operation, "arithmetic operators", kReal, {kTransformed},
        "Logistic sigmoid of `source`, `1 / (1 + e^-x)`, squashing any input into `(0, 1)` — the one-sided twin "
        "of `!tanh`, for a fraction rather than a signed response.",
        "0.69"),
    Tag("cum_sum", nullptr, operation, "running accumulators", kReal, {kAccumulated},
        "Running total of every value `source` has produced, from the first bar of the run onward. Where it "
        "starts is part of its meaning: `!obv` and `!ad` are two hard-wired instances of this shape.",
        "0.69"),
    Tag("cum_max", nullptr, operation, "running accumulators", kReal, {kAccumulated},
        "Running maximum of `source` since the start of the run — the unbounded `!rolling_max`. `!div { lhs: x, "
        "rhs: !cum_max { source: x } }` less one is the drawdown of any series, generalising the book-anchored "
        "`!drawdown`.",
        "0.69"),
    Tag("cum_min", nullptr, operation, "running accumulators", kReal, {kAccumulated},
        "Running minimum of `source` since the start of the run — the unbounded `!rolling_min`.", "0.69"),
    Tag("if_else", nullptr, operation, "conditional", kChosen,
        {{"cond", FieldType::node, Omitted::required,
          "Boolean condition selecting between `then` and `otherwise`.", Slot::boolean},
         {"then", FieldType::node, Omitted::required, "Value emitted when `cond` is true.", Slot::real},
         {"otherwise", FieldType::node, Omitted::required, "Value emitted when `cond` is false.", Slot::real}},
        "Three-source ternary: reads `cond` (a bool signal), emits `then`'s value when `cond` is true, "
        "`otherwise`'s when false, and `None` when `cond` is `None`. All three sources are advanced every bar so "
        "a branch that doesn't fire this bar keeps warming up in the background. Warm-up is the max of the "
        "three, but the chosen branch is passed on as soon as it has a value. See IfElse."),
    Tag("match", nullptr, operation, "conditional", kChosen,
        {{"on", FieldType::node, Omitted::required, "Value dispatched on, matched against each case's pattern.",
          Slot::real_or_str},
         {"cases", FieldType::match_cases, Omitted::required,
          "Ordered cases; the first whose pattern equals `on` wins.", Slot::real},
         {"default", FieldType::node, Omitted::required, "Fallback value when no case matches.", Slot::real}},
        "N-way dispatch by value equality — reads `on` once per bar and picks the *first* case whose pattern "
        "equals `on`'s reading; falls through to `default` when no case matches. Every branch (all cases + "
        "default) is advanced every bar so its warm-up progresses even on bars it isn't selected — same "
        "convention as IfElse. Case patterns are homogeneous: either all numeric (dispatching on a `Real`-output "
        "`on`) or all string (dispatching on a `Str`-output `on`, typically `!value { slot: CHILD_GROUP }`). "
        "Mixed patterns are rejected at build. See Match."),
};

}  // namespace

std::span<const Tag> operator_tags() { return kTags; }

}  // namespace torvex
