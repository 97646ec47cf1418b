// Earlier values, and series over bars that are built from the incoming ones.
#include "indicators/parameters.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Declares the tags that look back, transform by a base, or run an expression over bars built from
// the incoming ones. `in_base` takes its maker as a template argument, so `!log` and `!exp` share
// one check of the base. The three bar builders meet in `over_bars`: it builds the source as whole
// bars, builds the inner expression for the bars to come, and joins the two with the aggregating
// operator between them. `threshold_bars` adds the check that the volume and money variants need
// on the way there.
template <auto maker>
Result<OperatorOf<double(double)>> in_base(double base) {
    // Base 1 is kept out because its logarithm is 0, by which `!log` would have to divide, and
    // because 1 to any power is 1. In base 2 the pair turns 8 into 3 and 3 back into 8.
    if (is_base(base)) return maker(base);
    return refuse(fill("`base` must be a finite positive number distinct from 1.0, got {}", base));
}

// An expression over the bars that are built from those of the source, which is built first.
Result<AnyChain> over_bars(OperatorOf<Candle(Candle)> bars, Builder& builder, const Node& source,
                           const Node& inner) {
    // Whole bars are asked for, as a bar cannot be put together from single prices. If both fields
    // are wrong, the error in `source` is the one reported.
    Result<Chain<Snapshot, Candle>> incoming = in_field("source", builder.typed<Candle>(source));
    if (!incoming) return std::unexpected(std::move(incoming.error()));
    // The inner expression is built in a context of its own, where a bar is a built one. That
    // matters to sources such as `!get`, since built bars have no overlay columns.
    Result<AnyChain> expression = in_field("inner", builder.over_built_bars(inner));
    // The types agree here, so the refusal is returned as it is, unlike the one above.
    if (!expression) return expression;
    // An incoming bar goes into `bars`, which gives a built bar only when one is complete; the
    // inner expression then runs on that. Between completions it has no input, so its periods
    // count built bars.
    return chain_over_candle(over_expressions(std::move(bars), std::move(*incoming)), std::move(*expression));
}

// `every` needs no check, as the field type keeps out 0. With `every` 4, an inner `!sma` of 20 has
// to see 80 incoming bars before its window is full. Mind the order: the fields come as inner,
// then source, but `over_bars` takes source, then inner, and both are nodes, so a mix-up would
// compile.
Result<AnyChain> resample(Builder& builder, std::uint64_t every, const NodePtr& inner, const NodePtr& source) {
    return over_bars(make::resample(every), builder, *source, *inner);
}
// Holds what the two threshold tags share. The maker comes as a plain function pointer and is
// called only after the check; `name` serves the message alone.
Result<AnyChain> threshold_bars(std::string_view name, OperatorOf<Candle(Candle)> (*maker)(double),
                                Builder& builder, double threshold, const Node& source, const Node& inner) {
    // The field is a plain number, so zero and negatives get this far. A threshold of zero would
    // be met by whatever bar comes first, and an infinite one by none.
    if (!is_threshold(threshold))
        return refuse(fill("`{}` needs a finite threshold greater than zero, got {}", name, threshold));
    // With a threshold of 100 and volumes of 60, 50 and 30, the second bar completes a built bar
    // of 110. The 10 above the threshold are dropped, and the next one starts at 30.
    return over_bars(maker(threshold), builder, source, inner);
}
// The name is the tag's own, so the refusal shows the word that the user wrote. Source and inner
// change places here too.
Result<AnyChain> volume_bars(Builder& builder, double threshold, const NodePtr& inner, const NodePtr& source) {
    return threshold_bars("volume_bars", make::volume_bars, builder, threshold, *source, *inner);
}
// Differs in what is summed: a bar with a typical price of 50 and a volume of 3 adds 150 towards
// the threshold.
Result<AnyChain> dollar_bars(Builder& builder, double threshold, const NodePtr& inner, const NodePtr& source) {
    return threshold_bars("dollar_bars", make::dollar_bars, builder, threshold, *source, *inner);
}

// Used by the four lookback rows, where one bar back is the natural default. From 100 to 110 with
// a period of 1, `!diff` gives 10, `!ratio` 1.1 and `!roc` 10.
constexpr WrittenField kBarsBack{"period", FieldType::positive_uint, 1u,
                                 "Lookback window, in bars; defaults to `1`, the previous bar."};
// `Slot::any` because the inner expression may give a number as well as a signal. `resample`
// writes its own version, whose help speaks of higher timeframes.
constexpr WrittenField kOverBars{"inner", FieldType::node, Omitted::required,
                                 "Source run over each completed bar.", Slot::any};
// A second spelling for `unstable`, whose row holds its address; it therefore has to be a constant
// with static storage. `!unstable close` means the same as `!unstable { source: close }`.
constexpr Form kBare{
    Form::newtype,
    {{"source", FieldType::node, Omitted::required, {}, Slot::any}},
    "The bare spelling: the inner expression written directly as the tag's payload, with no `source:` key. "
    "Equivalent to the keyed form. Only for an inner without a tag of its own (a bare word like `close`), "
    "since YAML forbids two tags on one node."};

// The builders of bars have a value only where a bar completes, which is why `!latch` stands
// beside them: with `every` 4 the value of bar 4 is held over bars 5 to 7 and replaced on bar 8.
// `kBuiltBars` and `kPassedOn` take the place of a fixed kind where the result depends on an inner
// expression or a source.
constexpr Tag kTags[] = {
    Tag("lag", made<make::lag>, operation, "lookback operators", kReal, {kBarsBack, kSeries},
        "The value of `source` from `period` bars ago."),
    Tag("diff", made<make::diff>, operation, "lookback operators", kReal, {kBarsBack, kSeries},
        "`source` minus its value `period` bars ago."),
    Tag("ratio", made<make::ratio>, operation, "lookback operators", kReal, {kBarsBack, kSeries},
        "`source` divided by its value `period` bars ago."),
    Tag("roc", made<make::roc>, operation, "lookback operators", kReal, {kBarsBack, kSeries},
        "Rate of change of `source` over `period` bars, in percent."),
    Tag("rolling_max", made<make::rolling_max>, operation, "rolling extrema", kReal, {kPeriod, kSeries},
        "Rolling maximum of `source` over `period` bars."),
    Tag("rolling_min", made<make::rolling_min>, operation, "rolling extrema", kReal, {kPeriod, kSeries},
        "Rolling minimum of `source` over `period` bars."),
    Tag("log", made<in_base<make::log>>, operation, "arithmetic operators", kReal,
        {kSeries,
         {"base", FieldType::number, std::numbers::e,
          "Logarithm base; defaults to `e` (natural log) when omitted."}},
        "Logarithm of `source` in `base` (defaults to natural log, `e`). Emits `None` on samples where the "
        "source's output is non-positive."),
    Tag("exp", made<in_base<make::exp>>, operation, "arithmetic operators", kReal,
        {{"source", FieldType::node, Omitted::required, "Series to exponentiate (required).", Slot::real},
         {"base", FieldType::number, std::numbers::e,
          "Exponential base; defaults to `e` (natural exponential) when omitted."}},
        "Exponential of `source` in `base` — `base^x`, the inverse of `!log` (defaults to the natural "
        "exponential, `e`). Emits `None` on samples whose result overflows the finite range.",
        "0.64"),
    Tag("latch", made<make::latch>, operation, "cross-timeframe composition", kChosen,
        {{"source", FieldType::node, Omitted::required,
          "The source whose last value is held over the bars without one (required).", Slot::real}},
        "Holds the last value of `source` over the bars on which it has none, such as those between the ends "
        "of slower bars: `!latch { source: !resample { every: 4, inner: !ema { period: 20 } } }`."),
    Tag("resample", made<resample>, operation, "cross-timeframe composition", kBuiltBars,
        {{"every", FieldType::positive_uint, Omitted::required,
          "Number of base bars aggregated into each higher-timeframe bar."},
         {"inner", FieldType::node, Omitted::required, "Source run over each completed higher-timeframe bar.",
          Slot::any},
         kBars},
        "Builds one bar of every `every` incoming ones, and runs the `inner` source over the built bars: an "
        "`!ema` inside goes over their closes alone. It has a value on the bar that completes one, and `None` "
        "in between; `!latch` around it holds the last. It counts bars: where a day lacks some, the built "
        "bars no longer end with the days. A second series of days does, beside that of hours: `!latch { "
        "source: !sma { period: 20, source: !close { source: !pick { freq: 1d } } } }`."),
    Tag("volume_bars", made<volume_bars>, operation, "cross-timeframe composition", kBuiltBars,
        {{"threshold", FieldType::number, Omitted::required, "Traded quantity that fills one bar."},
         kOverBars,
         kBars},
        "The same as `!resample`, but a bar is complete once `threshold` units were traded in it. It closes "
        "on the first incoming bar that reaches the threshold, and what is above that is not carried over.",
        "0.78"),
    Tag("dollar_bars", made<dollar_bars>, operation, "cross-timeframe composition", kBuiltBars,
        {{"threshold", FieldType::number, Omitted::required, "Traded notional that fills one bar."},
         kOverBars,
         kBars},
        "The same as `!resample`, but a bar is complete once units for `threshold` in money were traded in it "
        "(`typical * volume`). It closes on the first incoming bar that reaches the threshold, and what is "
        "above that is not carried over.",
        "0.78"),
    Tag("unstable", made<unstable>, operation, "unstable pass-through", kPassedOn,
        {{"source", FieldType::node, Omitted::required,
          "The source whose unstable settling tail is ignored (required).", Slot::any}},
        "Passthrough wrapper that reports `unstable_bars() = 0`. The output and warm-up of `source` are "
        "unchanged; the strategy-readiness gate (which counts up to `stable_bars()`) no longer waits for this "
        "subtree's IIR settling tail. The explicit opt-out to the \"wait for every source to be past its "
        "unstable tail\" safe default.",
        "0.46", &kBare),
};

}  // namespace

// Returns the rows without copying them. The array is a constant at namespace scope, so callers
// may keep the span, or pointers into it.
std::span<const Tag> timeframe_tags() { return kTags; }

}  // namespace torvex
