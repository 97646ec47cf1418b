#include "spec/language/tags/fields.h"

namespace torvex {
namespace {

using enum Kind;

constexpr TagField kEpsilon{
    "epsilon", FieldType::number, Omitted::absent,
    "Absolute comparison tolerance, in the operands' own units — a deadband you mean literally. Omit it for the scale-aware default, which is a `1e-12` floor plus `1e-9` of the larger operand."};
constexpr TagField kTested{
    "source", FieldType::node, Omitted::required,
    "Series the level applies to. **Required** — unlike `!ema`'s `source:`, a threshold has no meaningful default series, and silently testing the raw `close` against a `70` meant for an RSI is a document that builds, runs, and never fires.",
    Slot::real};
constexpr TagField kLevel{"level", FieldType::number, Omitted::required,
                          "Constant threshold `source` is compared against."};

constexpr Tag kTags[] = {
    Tag("gt", nullptr, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is greater than `rhs` (beyond `epsilon`)."),
    Tag("lt", nullptr, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is less than `rhs` (beyond `epsilon`)."),
    Tag("ge", nullptr, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is greater than or equal to `rhs` (within `epsilon`)."),
    Tag("le", nullptr, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is less than or equal to `rhs` (within `epsilon`)."),
    Tag("eq", nullptr, predicate, "comparisons", kBool,
        {kLeft.giving(Slot::real_or_str), kRight.giving(Slot::real_or_str), kEpsilon},
        "Polymorphic equality — Real or Str, dispatched on the lhs at build."),
    Tag("ne", nullptr, predicate, "comparisons", kBool,
        {kLeft.giving(Slot::real_or_str), kRight.giving(Slot::real_or_str), kEpsilon},
        "True when `lhs` and `rhs` differ by more than `epsilon`."),
    Tag("above", nullptr, predicate, "level comparisons", kBool, {kTested, kLevel},
        "`source > level` against a constant."),
    Tag("below", nullptr, predicate, "level comparisons", kBool, {kTested, kLevel},
        "`source < level` against a constant."),
    Tag("crosses_above", nullptr, predicate, "crossovers", kBool,
        {kLeft,
         kRight,
         {"epsilon", FieldType::number, Omitted::absent,
          "Absolute tolerance on the underlying comparison, in the operands' own units — the same knob `!gt` carries, so a noisy spread only registers a cross once it clears the deadband. Omit it for the scale-aware default."}},
        "Fires on the bar `lhs` crosses from below to above `rhs`."),
    Tag("crosses_below", nullptr, predicate, "crossovers", kBool,
        {kLeft,
         kRight,
         {"epsilon", FieldType::number, Omitted::absent,
          "Absolute tolerance on the underlying comparison, in the operands' own units — the same knob `!lt` carries. Omit it for the scale-aware default."}},
        "Fires on the bar `lhs` crosses from above to below `rhs`."),
    Tag("and", nullptr, operation, "boolean logic", kBool,
        {kLeft.giving(Slot::boolean), kRight.giving(Slot::boolean)},
        "Logical AND — true when both `lhs` and `rhs` are true."),
    Tag("or", nullptr, operation, "boolean logic", kBool,
        {kLeft.giving(Slot::boolean), kRight.giving(Slot::boolean)},
        "Logical OR — true when either `lhs` or `rhs` is true."),
    Tag("xor", nullptr, operation, "boolean logic", kBool,
        {kLeft.giving(Slot::boolean), kRight.giving(Slot::boolean)},
        "Logical XOR — true when exactly one of `lhs` / `rhs` is true."),
    Tag("all", nullptr, operation, "boolean logic", kBool,
        Form(Form::seq, {{"item", FieldType::node_list, Omitted::required, {}, Slot::boolean}}),
        "AND-fold of a list (empty ⇒ constant `true`)."),
    Tag("any", nullptr, operation, "boolean logic", kBool,
        Form(Form::seq, {{"item", FieldType::node_list, Omitted::required, {}, Slot::boolean}}),
        "OR-fold of a list (empty ⇒ constant `false`)."),
    Tag("not", nullptr, operation, "boolean logic", kBool,
        Form(Form::newtype, {{"source", FieldType::node, Omitted::required, {}, Slot::boolean}}),
        "Logical negation of the inner signal."),
};

}  // namespace

std::span<const Tag> condition_tags() { return kTags; }

}  // namespace torvex
