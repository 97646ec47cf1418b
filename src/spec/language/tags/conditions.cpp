// Comparisons, crossings, and signals that are joined.
#include "spec/language/made.h"
#include "spec/language/tags/fields.h"

namespace torvex {
namespace {

using enum Kind;

// Reals are equal within a tolerance, texts letter by letter.
template <auto of_reals, auto of_texts>
Result<AnyChain> equality(const Node& node, Builder& builder) {
    Result<AnyChain> left = builder.expression(*node.part("lhs"));
    if (!left) return left;
    const auto with_right = [&]<class T>(auto op, Chain<Snapshot, T> typed_left) -> Result<AnyChain> {
        Result<Chain<Snapshot, T>> right = builder.typed<T>(*node.part("rhs"));
        if (!right) return std::unexpected(std::move(right.error()));
        return over_expressions(std::move(op), std::move(typed_left), std::move(*right));
    };
    if (left->type() == PayloadType::Real) {
        const double* epsilon = node.scalar("epsilon").real();
        return with_right(of_reals(epsilon ? Tolerance::of(*epsilon) : Tolerance()),
                          *std::move(*left).into<double>());
    }
    if (left->type() == PayloadType::Str) return with_right(of_texts(), *std::move(*left).into<SharedText>());
    return refuse(fill(
        "lhs must produce Real or Str, got {} — Bool / Candle / Atom / Snapshot / Time outputs have no defined "
        "equality semantics here",
        type_name(left->type())));
}

template <auto maker>
Result<AnyChain> against_level(const Node& node, Builder& builder) {
    Result<Chain<Snapshot, double>> source = builder.typed<double>(*node.part("source"));
    if (!source) return std::unexpected(std::move(source.error()));
    return over_expressions(maker(Tolerance()), std::move(*source), always(*node.scalar("level").real()));
}

// Each signal with all before it. A single one is itself, and for none at all there is a constant.
template <auto maker, bool of_none>
Result<AnyChain> fold(const Node& node, Builder& builder) {
    std::optional<Chain<Snapshot, bool>> whole;
    for (const NodePtr& item : node.parts("item")) {
        Result<Chain<Snapshot, bool>> signal = builder.typed<bool>(*item);
        if (!signal) return std::unexpected(std::move(signal.error()));
        whole = whole ? over_expressions(maker(), std::move(*whole), std::move(*signal)) : std::move(*signal);
    }
    return whole ? std::move(*whole) : always(of_none);
}

constexpr TagField kEpsilon{
    "epsilon", FieldType::number, Omitted::absent,
    "Absolute comparison tolerance, in the operands' own units — a deadband you mean literally. Omit "
    "it for the scale-aware default, which is a `1e-12` floor plus `1e-9` of the larger operand."};
constexpr TagField kTested{
    "source", FieldType::node, Omitted::required,
    "Series the level applies to. **Required** — unlike `!ema`'s `source:`, a threshold has no "
    "meaningful default series, and silently testing the raw `close` against a `70` meant for an RSI "
    "is a document that builds, runs, and never fires.",
    Slot::real};
constexpr TagField kLevel{"level", FieldType::number, Omitted::required,
                          "Constant threshold `source` is compared against."};

constexpr Tag kTags[] = {
    Tag("gt", made<make::gt>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is greater than `rhs` (beyond `epsilon`)."),
    Tag("lt", made<make::lt>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is less than `rhs` (beyond `epsilon`)."),
    Tag("ge", made<make::ge>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is greater than or equal to `rhs` (within `epsilon`)."),
    Tag("le", made<make::le>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is less than or equal to `rhs` (within `epsilon`)."),
    Tag("eq", equality<make::eq, make::same_text>, predicate, "comparisons", kBool,
        {kLeft.giving(Slot::real_or_str), kRight.giving(Slot::real_or_str), kEpsilon},
        "Polymorphic equality — Real or Str, dispatched on the lhs at build."),
    Tag("ne", equality<make::ne, make::other_text>, predicate, "comparisons", kBool,
        {kLeft.giving(Slot::real_or_str), kRight.giving(Slot::real_or_str), kEpsilon},
        "True when `lhs` and `rhs` differ by more than `epsilon`."),
    Tag("above", against_level<make::gt>, predicate, "level comparisons", kBool, {kTested, kLevel},
        "`source > level` against a constant."),
    Tag("below", against_level<make::lt>, predicate, "level comparisons", kBool, {kTested, kLevel},
        "`source < level` against a constant."),
    Tag("crosses_above", made<make::document_crosses_above>, predicate, "crossovers", kBool,
        {kLeft,
         kRight,
         {"epsilon", FieldType::number, Omitted::absent,
          "Absolute tolerance on the underlying comparison, in the operands' own units — the same knob "
          "`!gt` carries, so a noisy spread only registers a cross once it clears the deadband. Omit it for "
          "the scale-aware default."}},
        "Fires on the bar `lhs` crosses from below to above `rhs`."),
    Tag("crosses_below", made<make::document_crosses_below>, predicate, "crossovers", kBool,
        {kLeft,
         kRight,
         {"epsilon", FieldType::number, Omitted::absent,
          "Absolute tolerance on the underlying comparison, in the operands' own units — the same knob "
          "`!lt` carries. Omit it for the scale-aware default."}},
        "Fires on the bar `lhs` crosses from above to below `rhs`."),
    Tag("and", made<make::and_>, operation, "boolean logic", kBool,
        {kLeft.giving(Slot::boolean), kRight.giving(Slot::boolean)},
        "Logical AND — true when both `lhs` and `rhs` are true."),
    Tag("or", made<make::or_>, operation, "boolean logic", kBool,
        {kLeft.giving(Slot::boolean), kRight.giving(Slot::boolean)},
        "Logical OR — true when either `lhs` or `rhs` is true."),
    Tag("xor", made<make::xor_>, operation, "boolean logic", kBool,
        {kLeft.giving(Slot::boolean), kRight.giving(Slot::boolean)},
        "Logical XOR — true when exactly one of `lhs` / `rhs` is true."),
    Tag("all", fold<make::and_, true>, operation, "boolean logic", kBool,
        Form(Form::seq, {{"item", FieldType::node_list, Omitted::required, {}, Slot::boolean}}),
        "AND-fold of a list (empty ⇒ constant `true`)."),
    Tag("any", fold<make::or_, false>, operation, "boolean logic", kBool,
        Form(Form::seq, {{"item", FieldType::node_list, Omitted::required, {}, Slot::boolean}}),
        "OR-fold of a list (empty ⇒ constant `false`)."),
    Tag("not", made<make::not_>, operation, "boolean logic", kBool,
        Form(Form::newtype, {{"source", FieldType::node, Omitted::required, {}, Slot::boolean}}),
        "Logical negation of the inner signal."),
};

}  // namespace

std::span<const Tag> condition_tags() { return kTags; }

}  // namespace torvex
