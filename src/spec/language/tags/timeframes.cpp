// Earlier values, and series over bars that are built from the incoming ones.
#include "indicators/parameters.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

template <auto maker>
Result<OperatorOf<double(double)>> in_base(double base) {
    if (is_base(base)) return maker(base);
    return refuse(fill("`base` must be a finite positive number distinct from 1.0, got {}", base));
}

// An expression over the bars that are built from those of the source, which is built first.
Result<AnyChain> over_bars(OperatorOf<Candle(Candle)> bars, Builder& builder, const Node& source,
                           const Node& inner) {
    Result<Chain<Snapshot, Candle>> incoming = in_field("source", builder.typed<Candle>(source));
    if (!incoming) return std::unexpected(std::move(incoming.error()));
    Result<AnyChain> expression = in_field("inner", builder.over_built_bars(inner));
    if (!expression) return expression;
    return chain_over_candle(over_expressions(std::move(bars), std::move(*incoming)), std::move(*expression));
}

Result<AnyChain> resample(Builder& builder, std::uint64_t every, const NodePtr& inner, const NodePtr& source) {
    return over_bars(make::resample(every), builder, *source, *inner);
}
Result<AnyChain> threshold_bars(std::string_view name, OperatorOf<Candle(Candle)> (*maker)(double),
                                Builder& builder, double threshold, const Node& source, const Node& inner) {
    if (!is_threshold(threshold))
        return refuse(fill("`{}` needs a finite threshold greater than zero, got {}", name, threshold));
    return over_bars(maker(threshold), builder, source, inner);
}
Result<AnyChain> volume_bars(Builder& builder, double threshold, const NodePtr& inner, const NodePtr& source) {
    return threshold_bars("volume_bars", make::volume_bars, builder, threshold, *source, *inner);
}
Result<AnyChain> dollar_bars(Builder& builder, double threshold, const NodePtr& inner, const NodePtr& source) {
    return threshold_bars("dollar_bars", make::dollar_bars, builder, threshold, *source, *inner);
}

constexpr WrittenField kBarsBack{"period", FieldType::positive_uint, 1u,
                                 "Lookback window, in bars; defaults to `1`, the previous bar."};
constexpr WrittenField kOverBars{"inner", FieldType::node, Omitted::required,
                                 "Source run over each completed bar.", Slot::any};
constexpr Form kBare{
    Form::newtype,
    {{"source", FieldType::node, Omitted::required, {}, Slot::any}},
    "The bare spelling: the inner expression written directly as the tag's payload, with no `source:` key. "
    "Equivalent to the keyed form. Reachable in YAML only when the inner needs no tag of its own (a bare "
    "word like `close`), since YAML forbids two tags on one node — the JSON bridge form has no such limit."};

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
          "The source whose last `Some` output is held between ticks (required).", Slot::real}},
        "Holds the most recent `Some` output of `source`, re-emitting it on ticks where `source` returns "
        "`None`. Wrap the outermost recursive smoother of a resampled pipeline so per-base-tick consumers "
        "see the finished higher-timeframe value between boundaries."),
    Tag("resample", made<resample>, operation, "cross-timeframe composition", kBuiltBars,
        {{"every", FieldType::positive_uint, Omitted::required,
          "Number of base bars aggregated into each higher-timeframe bar."},
         {"inner", FieldType::node, Omitted::required, "Source run over each completed higher-timeframe bar.",
          Slot::any},
         kBars},
        "Aggregates `every` base candles into one higher-timeframe candle and runs the `inner` source over it, "
        "emitting `inner`'s output on each completed bucket and `None` in between. `inner` is any source "
        "that reads a candle (`close`/`high`/`typical`, `!ema { period: N, source: close }`, `!add { lhs, "
        "rhs }`, …); it advances only on emissions from the resample, so an `!ema` inside `!resample` "
        "recurses over the HTF closes, not the base ones. **The resample's clock stays base-timeframe**: "
        "it's fed one base candle per tick and reports at that same cadence; the emitted `Option<Real>` "
        "marks whether the inner produced a value on a completed bucket. Wrap the whole downstream chain in "
        "Latch so per-base-tick reads see the finished value between boundaries."),
    Tag("volume_bars", made<volume_bars>, operation, "cross-timeframe composition", kBuiltBars,
        {{"threshold", FieldType::number, Omitted::required, "Traded quantity that fills one bar."},
         kOverBars,
         kBars},
        "Aggregates base candles into one bar per `threshold` units of traded **quantity**, then runs `inner` "
        "over each completed bar. Sibling of Resample in every respect except what closes a bar: volume "
        "rather than elapsed bars. Emits on the tick that completes a bucket and `None` between, so a "
        "recursive `inner` recurses over the sampled bars rather than the base ones; wrap the downstream "
        "chain in Latch for per-base-tick reads. A bucket closes on the first candle that takes it *at or "
        "past* the threshold and the overshoot is not carried, so precision is bounded by how fine the base "
        "candles are.",
        "0.78"),
    Tag("dollar_bars", made<dollar_bars>, operation, "cross-timeframe composition", kBuiltBars,
        {{"threshold", FieldType::number, Omitted::required, "Traded notional that fills one bar."},
         kOverBars,
         kBars},
        "Aggregates base candles into one bar per `threshold` units of traded **notional** (`typical x "
        "volume`), then runs `inner` over each completed bar. Sibling of Resample in every respect except "
        "what closes a bar: notional rather than elapsed bars. Emits on the tick that completes a bucket and "
        "`None` between, so a recursive `inner` recurses over the sampled bars rather than the base ones; "
        "wrap the downstream chain in Latch for per-base-tick reads. A bucket closes on the first candle that "
        "takes it *at or past* the threshold and the overshoot is not carried, so precision is bounded by how "
        "fine the base candles are.",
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

std::span<const Tag> timeframe_tags() { return kTags; }

}  // namespace torvex
