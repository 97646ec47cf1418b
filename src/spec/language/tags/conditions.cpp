// Comparisons, crossings, and signals that are joined.
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Reals are equal within a tolerance, texts letter by letter.
template <auto of_reals, auto of_texts>
Result<AnyChain> equality(Builder& builder, AnyChain left, const NodePtr& right, Tolerance tolerance) {
    // The left side settles the payload type and the right side is then built as that same type,
    // so one body serves both reals and texts. The operation comes in already made, because the
    // two makers take different arguments.
    const auto with_right = [&]<class T>(auto op, Chain<Snapshot, T> typed_left) -> Result<AnyChain> {
        Result<Chain<Snapshot, T>> typed_right = builder.typed<T>(*right);
        // This has to return before `*typed_right` is read below. The key `rhs` tells the author
        // which operand the failure belongs to.
        if (!typed_right) return within_key("rhs", std::move(typed_right));
        return over_expressions(std::move(op), std::move(typed_left), std::move(*typed_right));
    };
    // The type test is what allows `into<double>()` to be dereferenced unchecked. The tolerance
    // goes to the maker for reals alone; the one for texts takes no argument, so `epsilon` has no
    // effect on a comparison of texts.
    if (left.type() == PayloadType::Real)
        return with_right(of_reals(tolerance), *std::move(left).into<double>());
    if (left.type() == PayloadType::Str) return with_right(of_texts(), *std::move(left).into<SharedText>());
    // A left side of any other type ends here, before the right node is built, so a fault in `rhs`
    // stays unreported until `lhs` is mended.
    return refuse(fill(
        "lhs must produce Real or Str, got {} — Bool / Candle / Atom / Snapshot / Time outputs have no defined "
        "equality semantics here",
        type_name(left.type())));
}

// Makes a constant look like a second series, so that `!above` and `!below` run on the same
// operations as `!gt` and `!lt`. The level rows have no `epsilon` field, hence the default
// `Tolerance()`.
template <auto maker>
Chain<Snapshot, bool> against_level(Chain<Snapshot, double> source, double level) {
    return over_expressions(maker(Tolerance()), std::move(source), always(level));
}

// Each signal with all before it. A single one is itself, and for none at all there is a constant.
template <auto maker, bool of_none>
Result<Chain<Snapshot, bool>> fold(Builder& builder, const std::vector<NodePtr>& signals) {
    // Empty until the first signal has been built, which is how the loop tells the first one from
    // the rest.
    std::optional<Chain<Snapshot, bool>> whole;
    // The fold leans left: for signals a, b, c the result is maker(maker(a, b), c).
    for (std::size_t i = 0; i < signals.size(); ++i) {
        Result<Chain<Snapshot, bool>> signal = builder.typed<bool>(*signals[i]);
        // Stops at the first signal that fails and names it by its index from zero, so a fault in
        // the third is reported under `[2]`.
        if (!signal) return within_key(fill("[{}]", i), std::move(signal));
        // The first signal is taken over as it stands, without being joined to a constant. From
        // then on the chain so far is moved into the new one and put back in `whole`.
        whole = whole ? over_expressions(maker(), std::move(*whole), std::move(*signal)) : std::move(*signal);
    }
    // With an empty list the loop never ran and `whole` is still empty. The constant is the
    // neutral value of the operation: true for `and_`, false for `or_`, so an empty list behaves
    // like one that adds no condition.
    return whole ? std::move(*whole) : always(of_none);
}

// Shared by the six two-sided comparisons; the crossings write their own field of the same name
// for the sake of its help. It is marked absent rather than given a number, since the default
// described here depends on the operands: near 50000 it comes to about 0.00005, near 1 to about
// 0.000000001.
constexpr WrittenField kEpsilon{
    "epsilon", FieldType::number, Omitted::absent,
    "Absolute comparison tolerance, in the operands' own units — a deadband you mean literally. Omit "
    "it for the scale-aware default, which is a `1e-12` floor plus `1e-9` of the larger operand."};
// Used by both level comparisons, and goes to the `source` parameter of `against_level`.
constexpr WrittenField kTested{
    "source", FieldType::node, Omitted::required,
    "Series the level applies to. **Required** — unlike `!ema`'s `source:`, a threshold has no "
    "meaningful default series, and silently testing the raw `close` against a `70` meant for an RSI "
    "is a document that builds, runs, and never fires.",
    Slot::real};
// A plain number and not an expression, which is why `against_level` takes a double. A threshold
// that moves from bar to bar needs `!gt` or `!lt`, where both sides are nodes.
constexpr WrittenField kLevel{"level", FieldType::number, Omitted::required,
                              "Constant threshold `source` is compared against."};

// Each row ties a tag to the function that builds it and to the fields an author may write. The
// fields have to fit that function's parameters: `equality` takes left, right and tolerance, and
// its rows list lhs, rhs and epsilon. Only `eq` and `ne` among the comparisons widen their
// operands to texts, because `equality` is what sorts the two types out. `all` and `any` take a
// bare list, which reaches `fold` as its vector of nodes.
constexpr Tag kTags[] = {
    Tag("gt", made<make::gt>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is greater than `rhs` (beyond `epsilon`)."),
    Tag("lt", made<make::lt>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is less than `rhs` (beyond `epsilon`)."),
    Tag("ge", made<make::ge>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is greater than or equal to `rhs` (within `epsilon`)."),
    Tag("le", made<make::le>, predicate, "comparisons", kBool, {kLeft, kRight, kEpsilon},
        "True when `lhs` is less than or equal to `rhs` (within `epsilon`)."),
    Tag("eq", made<equality<make::eq, make::same_text>>, predicate, "comparisons", kBool,
        {kLeft.giving(Slot::real_or_str), kRight.giving(Slot::real_or_str), kEpsilon},
        "Polymorphic equality — Real or Str, dispatched on the lhs at build."),
    Tag("ne", made<equality<make::ne, make::other_text>>, predicate, "comparisons", kBool,
        {kLeft.giving(Slot::real_or_str), kRight.giving(Slot::real_or_str), kEpsilon},
        "True when `lhs` and `rhs` differ by more than `epsilon`."),
    Tag("above", made<against_level<make::gt>>, predicate, "level comparisons", kBool, {kTested, kLevel},
        "`source > level` against a constant."),
    Tag("below", made<against_level<make::lt>>, predicate, "level comparisons", kBool, {kTested, kLevel},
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
    Tag("all", made<fold<make::and_, true>>, operation, "boolean logic", kBool,
        Form(Form::seq, {{"item", FieldType::node_list, Omitted::required, {}, Slot::boolean}}),
        "AND-fold of a list (empty ⇒ constant `true`)."),
    Tag("any", made<fold<make::or_, false>>, operation, "boolean logic", kBool,
        Form(Form::seq, {{"item", FieldType::node_list, Omitted::required, {}, Slot::boolean}}),
        "OR-fold of a list (empty ⇒ constant `false`)."),
    Tag("not", made<make::not_>, operation, "boolean logic", kBool,
        Form(Form::newtype, {{"source", FieldType::node, Omitted::required, {}, Slot::boolean}}),
        "Logical negation of the inner signal."),
};

}  // namespace

// The span looks into a constant array of static lifetime, so callers may keep it and own nothing.
std::span<const Tag> condition_tags() { return kTags; }

}  // namespace torvex
