// Signals that tell of a change or follow a schedule.
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Receives the inner expression already built, together with its tag, and picks the operation by
// what that expression gives. Unlike `equality`, it has no second operand to build, so it needs no
// builder.
Result<AnyChain> changed(TaggedChain source) {
    const PayloadType type = source.chain.type();
    // Each test of the type guards the unchecked dereference of `into` that follows it. The two
    // operations are distinct because one compares numbers and the other signals.
    if (type == PayloadType::Real)
        return over_expressions(make::changed(), *std::move(source.chain).into<double>());
    if (type == PayloadType::Bool)
        return over_expressions(make::signal_changed(), *std::move(source.chain).into<bool>());
    // The refusal is wrapped in the tag of the inner expression, so the message points at what was
    // written inside `!changed`.
    Status misfit = refuse(fill("!changed needs a Bool or Real inner, got {}", type_name(type)));
    return within_tag(source.tag, std::move(misfit));
}

// A constant chain and not a missing one, so it fits wherever a signal is expected.
Chain<Snapshot, bool> never() { return always(false); }

// One body for weekdays and weekends, which differ in the maker alone. Both read the atom from the
// builder's clock, as the tags themselves take no fields.
template <auto maker>
Result<Chain<Snapshot, bool>> day_kind(Builder& builder) {
    Result<Chain<Snapshot, Atom>> clock = builder.clock({});
    // The error is moved into a new result because the clock gives atoms while this function gives
    // bools, so the failed result can't be returned as it is.
    if (!clock) return std::unexpected(std::move(clock.error()));
    return over_expressions(maker(), std::move(*clock));
}

// The question is settled once, while the document is being built, and the answer becomes a
// constant signal. No bar can change it.
Result<Chain<Snapshot, bool>> has_column(Builder& builder, const std::string& name) {
    const BuildContext& context = builder.context();
    SeriesSet series = context.traded;
    // With neither a symbol nor a root in the context, the traded series stand. Otherwise the
    // series that applies here is built and its shape is asked which series it reads, so that the
    // column is looked up in the right place.
    if (context.symbol || !context.root.is_null()) {
        const Result<Chain<Snapshot, Atom>> own = builder.series({});
        // `own` is const, so its error is copied here and not moved.
        if (!own) return std::unexpected(own.error());
        series = (*own)->shape().series;
    }
    // A name that isn't among the columns gives false and no error, which lets a document test for
    // an optional column.
    return always(context.columns->of(series)->index_of(name).has_value());
}

// Builds the second spelling for the tags that wrap one expression. The slot is the one thing that
// varies, so both forms share their wording.
constexpr Form keyed(Slot slot) {
    return {
        Form::map,
        {{"source", FieldType::node, Omitted::required, "The wrapped expression.", slot}},
        "The keyed spelling: the same inner expression written under a lone `source:` key. Equivalent to the "
        "bare form, and the one to reach for when YAML forbids the bare one — a tag cannot carry another tag "
        "directly, so an inner that is itself a `!tag` has to be keyed (or spelled as a single-key map)."};
}
// These stand at namespace scope because the rows below store their addresses, and a constexpr
// table can only point at objects of static lifetime. The slot of each must agree with that of the
// bare form in the same row: bool or real for `changed`, bool for the two edges.
constexpr Form kKeyedSignal = keyed(Slot::boolean), kKeyedValue = keyed(Slot::bool_or_real);

// Functions that need nothing from the author use the unit form, as `never` and the weekday tests
// do. The period of `every` must be positive; by the rule in its help, `!every 5` fires on bars 4,
// 9 and 14, counted from zero.
constexpr Tag kTags[] = {
    Tag("changed", made<changed>, predicate, "edge detectors", kBool,
        Form(Form::newtype, {{"source", FieldType::node, Omitted::required, {}, Slot::bool_or_real}}),
        "Toggle detector — fires on either edge. Dispatches on the child's output type at build: a Bool inner "
        "is a rising-or-falling toggle, a Real inner fires on any value change.",
        "0.46", &kKeyedValue),
    Tag("became_true", made<make::became_true>, predicate, "edge detectors", kBool,
        Form(Form::newtype, {{"source", FieldType::node, Omitted::required, {}, Slot::boolean}}),
        "Rising-edge detector for a Bool inner (`false → true`).", "0.46", &kKeyedSignal),
    Tag("became_false", made<make::became_false>, predicate, "edge detectors", kBool,
        Form(Form::newtype, {{"source", FieldType::node, Omitted::required, {}, Slot::boolean}}),
        "Falling-edge detector (`true → false`).", "0.46", &kKeyedSignal),
    Tag("never", made<never>, predicate, "constants", kBool, Form(Form::unit),
        "Sugar for `!value false` — reads better on a `rebalance_on:` field where the intent is \"never\". "
        "**Writing `!never` is not the same as omitting the field.** Each shape has its own default: "
        "`single:` / `pairs:` / `multi:` default to `!never`, but `basket:` defaults to `!every 1` — every "
        "bar, the *most* active setting. On a basket, omitting `rebalance_on:` and writing `!never` are "
        "opposite ends of the range."),
    Tag("every", made<make::every>, predicate, "constants", kBool,
        Form(Form::newtype, {{"every", FieldType::positive_uint, Omitted::required, {}}}),
        "A periodic pulse — Every(N) with a *delayed* first fire on bar `N-1` (0-indexed), then every `N` "
        "bars."),
    Tag("is_weekday", made<day_kind<make::is_weekday>>, predicate, "calendar", kBool, Form(Form::unit),
        "True Monday through Friday; `None` when `atom.time` is absent."),
    Tag("is_weekend", made<day_kind<make::is_weekend>>, predicate, "calendar", kBool, Form(Form::unit),
        "True Saturday/Sunday; `None` when `atom.time` is absent."),
    Tag("has_column", made<has_column>, predicate, "overlay columns", kBool,
        {{"name", FieldType::str, Omitted::required, "Overlay column name to test for existence."}},
        "Schema-level check: `true` if the overlay column `name` exists."),
};

}  // namespace

// Points into the static table above, so the span stays valid for the whole run.
std::span<const Tag> event_tags() { return kTags; }

}  // namespace torvex
