// Arithmetic, functions of a value, running totals, and choices between series.
#include "indicators/match.h"
#include "indicators/recipes.h"
#include "spec/document/holes.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Limits a series by two others. All three have the same type, so their order is the one thing
// that keeps the bounds apart from the source. Taking the help at its word, with a source of 4, a
// lower bound of 5 and an upper of 3, the maximum gives 5 and the minimum then 3: the upper bound
// wins.
Chain<Snapshot, double> bounded(Chain<Snapshot, double> source, Chain<Snapshot, double> lower,
                                Chain<Snapshot, double> upper) {
    return clamp(std::move(source), std::move(lower), std::move(upper));
}

// The cases of a match are all numbers or all texts.
Status check_cases(const std::vector<RecordPtr>& cases) {
    // Comes first because the checks below, and `match` after them, read case 0 without asking
    // whether there is one.
    if (cases.empty()) {
        return refuse(
            "`cases` must not be empty (use `!if_else` for a single branch, or reduce to `default` if there's "
            "nothing to match)");
    }
    // Returns a reference into the record, so the patterns are looked at in place and not copied.
    const auto pattern = [&](std::size_t i) -> const Json& { return cases[i]->scalar("when"); };
    // Placeholders get a pass of their own over all cases, ahead of any check of types. If case 0
    // is a bool and case 1 an unfilled placeholder, the author hears of the placeholder first. It
    // also keeps a placeholder from being judged by the type it happens to be written in.
    for (std::size_t i = 0; i < cases.size(); ++i) {
        const auto hole = hole_in(pattern(i));
        if (!hole) continue;
        return refuse(
            fill("case {} `when:` is the placeholder `{}`, which has no value yet — pass `--params {}=…`", i,
                 hole->name, hole->name));
    }
    // The order within this pass matters. The last check knows text and not text and nothing
    // finer, so bools and lists must be turned away before it, or they would be taken for numbers.
    for (std::size_t i = 0; i < cases.size(); ++i) {
        if (pattern(i).boolean()) {
            return refuse(fill(
                "case {} `when:` is a bool — a match dispatches on a number or a string, not a boolean", i));
        }
        // Refused since a pattern stands for one value that `on` may equal, and a list has no such
        // equality here.
        if (pattern(i).list()) {
            return refuse(fill(
                "case {} `when:` is a `!value <list>` — list literals have no defined equality against `on` "
                "and aren't a valid match pattern",
                i));
        }
        // `text()` gives a pointer that is null when the pattern isn't a text, and this turns it
        // into a yes or no.
        const bool is_text = pattern(i).text();
        // Each case is held against case 0, which therefore always agrees with itself. For the
        // patterns 1, 2 and "a" the third is refused: case 2 is a string but case 0 is a number.
        if (is_text == (pattern(0).text() != nullptr)) continue;
        return refuse(
            fill("case {} `when:` is a {} but case 0 is a {} — all cases must dispatch on the same type", i,
                 is_text ? "string" : "number", is_text ? "number" : "string"));
    }
    return {};
}

// Builds the whole dispatch for one type of key. `key_of` turns a written pattern into that type;
// it is a plain function pointer, so the lambdas passed in can't capture anything. It may rely on
// `check_cases` having accepted the patterns.
template <class Key>
Result<Chain<Snapshot, double>> match_on(Builder& builder, const Node& on, const std::vector<RecordPtr>& cases,
                                         const Node& otherwise, Key (*key_of)(const Json& pattern)) {
    // The fallback is built first, then `on`, then the cases in order, and the first failure ends
    // the work. With faults in several places, the one under `default` is thus the one reported.
    Result<Chain<Snapshot, double>> fallback = in_field("default", builder.typed<double>(otherwise));
    if (!fallback) return fallback;
    // The patterns decide what `on` has to be, not the other way round: texts as patterns ask for
    // a text here. A failure is reported under `on`.
    Result<Chain<Snapshot, Key>> dispatched = in_field("on", builder.typed<Key>(on));
    // The error moves to a new result because this one holds a chain of keys, while the function
    // returns a chain of doubles. The fallback above already had the right type and could be
    // returned whole.
    if (!dispatched) return std::unexpected(std::move(dispatched.error()));
    std::vector<typename Match<Snapshot, Key>::Case> built;
    for (const RecordPtr& one : cases) {
        Result<Chain<Snapshot, double>> series = in_field("value", builder.typed<double>(*one->node("value")));
        // The number of cases built so far is also the index of the one that failed. A fault in
        // the third case is reported under `cases`, then `[2]`, then `value`.
        if (!series) return in_field("cases", in_field(fill("[{}]", built.size()), std::move(series)));
        // Cases are kept in the order they were written. That order is part of the meaning,
        // because the first case that matches wins.
        built.push_back({key_of(one->scalar("when")), std::move(*series)});
    }
    return Match<Snapshot, Key>(std::move(*dispatched), std::move(built), std::move(*fallback));
}
// Entry point of the tag: checks the patterns, then chooses the type of key for `match_on`.
Result<Chain<Snapshot, double>> match(Builder& builder, const NodePtr& on, const std::vector<RecordPtr>& cases,
                                      const NodePtr& otherwise) {
    // Must run before anything else here. Reading `cases[0]` needs a list that isn't empty, and a
    // single choice of key type needs patterns that agree.
    if (Status status = check_cases(cases); !status) return std::unexpected(std::move(status.error()));
    // Looking at the first pattern is enough, as the check has shown that the others are of the
    // same sort.
    if (cases[0]->scalar("when").text()) {
        // The key type is spelled out because it can't be deduced from a lambda; with it given,
        // the lambda converts to the function pointer.
        return match_on<SharedText>(builder, *on, cases, *otherwise,
                                    [](const Json& pattern) { return SharedText(*pattern.text()); });
    }
    return match_on<double>(builder, *on, cases, *otherwise,
                            [](const Json& pattern) { return *pattern.real(); });
}

// For functions that look at the current value by itself, such as `abs` and `tanh`. It matches
// `kAccumulated` in all but the help, which is there to tell authors whether history counts.
constexpr WrittenField kTransformed{"source", FieldType::node, Omitted::required,
                                    "Series to transform (required).", Slot::real};
// For the running totals and extremes, whose result depends on every bar since the start.
constexpr WrittenField kAccumulated{"source", FieldType::node, Omitted::required,
                                    "Series to accumulate (required).", Slot::real};

// `check_cases` and `match_on` look these fields up by name, so a key renamed here must be renamed
// there as well. `when` is a literal and not a node, which is why patterns can be checked and
// turned into keys while building, before there is any bar.
constexpr WrittenField kCaseFields[] = {{"when", FieldType::literal, Omitted::required, {}},
                                        {"value", FieldType::node, Omitted::required, {}}};
// Describes one entry of `cases`. The `match` row holds its address, so it has to live as long as
// the table.
constexpr RecordRow kMatchCase{"MatchCase", kCaseFields, "match_case"};

// Most rows hand their operands straight to a maker; `clamp` and `match` go through the functions
// above. `pow` writes out its two operands to explain base and exponent, where the other pairs
// share `kLeft` and `kRight`. `if_else` and `match` are marked `kChosen` where the rest have
// `kReal`. As an example of the recipe under `cum_max`, a value of 90 after a peak of 120 gives 90
// / 120 − 1, a drawdown of −0.25.
constexpr Tag kTags[] = {
    Tag("add", made<make::add>, operation, "arithmetic operators", kReal, {kLeft, kRight},
        "Sum of `lhs` and `rhs`."),
    Tag("sub", made<make::sub>, operation, "arithmetic operators", kReal, {kLeft, kRight},
        "`lhs` minus `rhs`."),
    Tag("mul", made<make::mul>, operation, "arithmetic operators", kReal, {kLeft, kRight},
        "Product of `lhs` and `rhs`."),
    Tag("div", made<make::div>, operation, "arithmetic operators", kReal, {kLeft, kRight},
        "`lhs` divided by `rhs` (`None` when `rhs` is zero)."),
    Tag("pow", made<make::pow>, operation, "arithmetic operators", kReal,
        {{"lhs", FieldType::node, Omitted::required, "The base.", Slot::real},
         {"rhs", FieldType::node, Omitted::required, "The exponent.", Slot::real}},
        "`lhs` raised to the power `rhs`. Emits `None` where the result is not a finite real — a negative base "
        "at a fractional exponent, `0` to a negative power, or an overflow.",
        "0.69"),
    Tag("max", made<make::max>, operation, "pairwise extrema", kReal, {kLeft, kRight},
        "The larger of `lhs` and `rhs`, bar by bar. Not `!rolling_max`, which maximises one series over a "
        "window rather than two series against each other.",
        "0.69"),
    Tag("min", made<make::min>, operation, "pairwise extrema", kReal, {kLeft, kRight},
        "The smaller of `lhs` and `rhs`, bar by bar — the twin of `!max`.", "0.69"),
    Tag("clamp", made<bounded>, operation, "pairwise extrema", kReal,
        {{"source", FieldType::node, Omitted::required, "Series to bound (required).", Slot::real},
         {"lower", FieldType::node, Omitted::required, "Lower bound.", Slot::real},
         {"upper", FieldType::node, Omitted::required, "Upper bound.", Slot::real}},
        "`source` confined to `[lower, upper]` — `!min` of `!max`, spelled as one node because a bounded size "
        "is one idea. Both bounds are expressions, so a band can itself be computed. Inverted bounds (`lower` "
        "above `upper`) collapse to `upper` rather than erroring: that is what the composed form does, and it "
        "is the honest answer to a contradictory band.",
        "0.69"),
    Tag("abs", made<make::abs>, operation, "arithmetic operators", kReal, {kTransformed},
        "Absolute value of `source`.", "0.69"),
    Tag("sign", made<make::sign>, operation, "arithmetic operators", kReal, {kTransformed},
        "Sign of `source`: `1` above zero, `-1` below, `0` at exactly zero.", "0.69"),
    Tag("sqrt", made<make::sqrt>, operation, "arithmetic operators", kReal, {kTransformed},
        "Square root of `source`. Emits `None` on samples where the source is negative.", "0.69"),
    Tag("tanh", made<make::tanh>, operation, "arithmetic operators", kReal, {kTransformed},
        "Hyperbolic tangent of `source`, squashing any input into `(-1, 1)`. The bounded response a sizing "
        "expression wants: linear near zero, saturating past |x| ≈ 2, and smooth throughout — unlike a "
        "`!clamp`.",
        "0.69"),
    Tag("sigmoid", made<make::sigmoid>, operation, "arithmetic operators", kReal, {kTransformed},
        "Logistic sigmoid of `source`, `1 / (1 + e^-x)`, squashing any input into `(0, 1)` — the one-sided "
        "twin of `!tanh`, for a fraction rather than a signed response.",
        "0.69"),
    Tag("cum_sum", made<make::cum_sum>, operation, "running accumulators", kReal, {kAccumulated},
        "Running total of every value `source` has produced, from the first bar of the run onward. Where it "
        "starts is part of its meaning: `!obv` and `!ad` are two hard-wired instances of this shape.",
        "0.69"),
    Tag("cum_max", made<make::cum_max>, operation, "running accumulators", kReal, {kAccumulated},
        "Running maximum of `source` since the start of the run — the unbounded `!rolling_max`. `!div { lhs: "
        "x, rhs: !cum_max { source: x } }` less one is the drawdown of any series, generalising the "
        "book-anchored `!drawdown`.",
        "0.69"),
    Tag("cum_min", made<make::cum_min>, operation, "running accumulators", kReal, {kAccumulated},
        "Running minimum of `source` since the start of the run — the unbounded `!rolling_min`.", "0.69"),
    Tag("if_else", made<make::if_else>, operation, "conditional", kChosen,
        {{"cond", FieldType::node, Omitted::required,
          "Boolean condition selecting between `then` and `otherwise`.", Slot::boolean},
         {"then", FieldType::node, Omitted::required, "Value emitted when `cond` is true.", Slot::real},
         {"otherwise", FieldType::node, Omitted::required, "Value emitted when `cond` is false.", Slot::real}},
        "Three-source ternary: reads `cond` (a bool signal), emits `then`'s value when `cond` is true, "
        "`otherwise`'s when false, and `None` when `cond` is `None`. All three sources are advanced every "
        "bar so a branch that doesn't fire this bar keeps warming up in the background. Warm-up is the max "
        "of the three, but the chosen branch is passed on as soon as it has a value."),
    Tag("match", made<match>, operation, "conditional", kChosen,
        {{"on", FieldType::node, Omitted::required, "Value dispatched on, matched against each case's pattern.",
          Slot::real_or_str},
         {"cases", FieldType::record_list, Omitted::required,
          "Ordered cases; the first whose pattern equals `on` wins.", Slot::real, &kMatchCase},
         {"default", FieldType::node, Omitted::required, "Fallback value when no case matches.", Slot::real}},
        "N-way dispatch by value equality — reads `on` once per bar and picks the *first* case whose pattern "
        "equals `on`'s reading; falls through to `default` when no case matches. Every branch advances on "
        "every bar, so one that isn't selected keeps warming up. The patterns are either all numbers or all "
        "texts, as `on` is.")
        .weighing_its_fields(),
};

}  // namespace

// Gives a view of the static table; nothing is copied.
std::span<const Tag> operator_tags() { return kTags; }

}  // namespace torvex
