// Averages, oscillators and statistics of one series or two.
#include "indicators/parameters.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Declares the tags for moving averages, oscillators, rolling statistics, event timing and
// regressions over one series or two. Rows without limits of their own name a maker from `make`
// directly. `percentile`, `linreg` and `variance_ratio` stand before their makers, because their
// numbers have limits that the field types do not express: they check first and refuse with a
// message, so a maker is not called with a value that failed. `percentile` and `linreg` give an
// operator and leave the source to `made`, while `variance_ratio` builds its source and the whole
// chain itself.
Result<OperatorOf<double(double)>> percentile(std::uint64_t period, double pct) {
    // The field is a plain number, so a `pct` of 50, meant as a percentage, gets this far and is
    // refused here. Both ends belong to the range.
    if (!is_fraction(pct)) return refuse(fill("percentile pct must lie in [0.0, 1.0], got {}", pct));
    // By the type-7 rule that the row's help names, the quantile lies at place `pct * (period -
    // 1)` of the sorted window, counted from 0. For 1, 2, 4, 8 and `pct` 0.5 that is place 1.5,
    // halfway between 2 and 4, so 3.
    return make::percentile(period, pct);
}

// One fit gives several lines, and four rows share it: `made<linreg>` is the slope, and with 1, 2
// and 3 it is the intercept, the value at the newest bar and r². The order of the lines in
// `make::linreg` has to agree with those numbers, for a swap would still compile.
Result<OperatorOf<Lines(double)>> linreg(std::uint64_t period) {
    // The field type already keeps out 0, so a period of 1 is what this has to catch. With one bar
    // the bar index has no spread, and the least-squares slope would divide zero by zero.
    if (has_slope(period)) return make::linreg(period);
    return refuse(fill("`period` must be at least 2, got {} — a single point has no slope", period));
}

// Takes the source as an unbuilt node, so both numbers are checked before anything is built, and a
// wrong `lag` is reported ahead of an error inside the source.
Result<AnyChain> variance_ratio(Builder& builder, std::uint64_t period, std::uint64_t lag,
                                const NodePtr& source) {
    // A lag of 1 passes the field type, but would compare the one-bar changes with themselves and
    // always give a ratio of 1.
    if (!is_longer_change(lag)) return refuse(fill("`lag` must be at least 2, got {}", lag));
    // The limit moves with the lag: the default of 2 needs a period of at least 4, and a lag of 5
    // one of at least 7. It is tested after the lag itself, so this message speaks of a lag that
    // is valid.
    if (!holds_changes(period, lag)) {
        return refuse(fill(
            "`period` must be at least `lag` + 2 (got period {}, lag {}) — a shorter window has no overlapping "
            "blocks to compare",
            period, lag));
    }
    // Asks for a series of numbers, since the statistic works on first differences. `in_field`
    // ties a refusal to the field that it came from.
    Result<Chain<Snapshot, double>> series = in_field("source", builder.typed<double>(*source));
    // The refusal is wrapped anew because this `Result` holds another value type than the one
    // returned.
    if (!series) return std::unexpected(std::move(series.error()));
    // The operator comes first and its input second; `series` is moved from and must not be used
    // afterwards.
    return over_expressions(make::variance_ratio(period, lag), std::move(*series));
}

// Shared by the four regression rows in place of `kPeriod`, so that their help states the minimum
// of 2. The type enforces only that the number is positive; the rest of the rule is kept by
// `linreg`.
constexpr WrittenField kFitPeriod{"period", FieldType::positive_uint, Omitted::required,
                                  "Lookback window, in bars. At least 2 — one point has no slope."};

// `beta` writes out its operands because their order counts: if `lhs` moves exactly 2 for each 1
// of `rhs`, beta is 2, and swapped it is 0.5. Correlation and covariance are symmetric and share
// `kLeft` and `kRight`. Scales differ between neighbours: `rsi` runs to 100 but `stochastic` to 1,
// so a threshold of 80 suits only the first. In `percentile_rank` the current reading counts
// itself, so with a period of 20 the lowest result is 0.05. `bars_since` wants a signal, its
// `_high` and `_low` relatives a series with a period.
constexpr Tag kTags[] = {
    Tag("ema", made<make::ema>, indicator, "moving averages", kReal, {kPeriod, kSeries},
        "Exponential moving average of `source` over `period`."),
    Tag("sma", made<make::sma>, indicator, "moving averages", kReal, {kPeriod, kSeries},
        "Simple moving average of `source` over `period`."),
    Tag("rma", made<make::rma>, indicator, "moving averages", kReal, {kPeriod, kSeries},
        "Wilder's smoothed moving average (RMA) of `source` over `period`."),
    Tag("wma", made<make::wma>, indicator, "moving averages", kReal, {kPeriod, kSeries},
        "Linearly-weighted moving average of `source` over `period`."),
    Tag("hma", made<make::hma>, indicator, "moving averages", kReal, {kPeriod, kSeries},
        "Hull moving average of `source` over `period` — fast and smooth."),
    Tag("rsi", made<make::rsi>, indicator, "oscillators", kReal, {kWilderPeriod, kSeries},
        "Relative Strength Index of `source` over `period`, in `[0, 100]`."),
    Tag("stddev", made<make::stddev>, indicator, "oscillators", kReal, {kPeriod, kSeries},
        "Rolling population standard deviation of `source` over `period`."),
    Tag("skewness", made<make::skewness>, indicator, "rolling statistics", kReal, {kPeriod, kSeries},
        "Rolling population skewness of `source` over `period`."),
    Tag("kurtosis", made<make::kurtosis>, indicator, "rolling statistics", kReal, {kPeriod, kSeries},
        "Rolling kurtosis of `source` over `period` — `3` for a normal distribution."),
    Tag("zscore", made<make::zscore>, indicator, "rolling statistics", kReal, {kPeriod, kSeries},
        "Rolling z-score of `source` — `(x − mean) / stddev` over `period`."),
    Tag("percentile", made<percentile>, indicator, "rolling statistics", kReal,
        {kPeriod,
         {"pct", FieldType::number, 0.5, "Quantile in `[0, 1]`; defaults to `0.5`, the rolling median."},
         kSeries},
        "The `pct`-quantile of a source over the trailing `period` bars — `pct: 0.5` is the rolling median. "
        "Linearly interpolated (R type-7), the same convention the report-level percentiles use. Prefer "
        "`!rolling_max` / `!rolling_min` over `pct: 1.0` / `pct: 0.0`; those are O(1)."),
    Tag("percentile_rank", made<make::percentile_rank>, indicator, "rolling statistics", kReal,
        {kPeriod, kSeries},
        "Where the current reading sits in its own trailing distribution, as `count(v <= x) / period` in `(0, "
        "1]`."),
    Tag("bars_since", made<make::bars_since>, indicator, "event timing", kReal,
        {{"source", FieldType::node, Omitted::required,
          "The source signal this counts the bars since (required).", Slot::boolean}},
        "Bars elapsed since `source` (a **signal**) last read true — `0` on the firing bar. `None` until it "
        "has fired at least once, which makes every threshold against it read false until then."),
    Tag("bars_since_high", made<make::bars_since_high>, indicator, "event timing", kReal, {kPeriod, kSeries},
        "Bars elapsed since `source` last set a new `period`-bar high, in `[0, period - 1]`."),
    Tag("bars_since_low", made<make::bars_since_low>, indicator, "event timing", kReal, {kPeriod, kSeries},
        "Bars elapsed since `source` last set a new `period`-bar low."),
    Tag("correlation", made<make::correlation>, indicator, "rolling statistics", kReal,
        {kLeft, kRight, kPeriod},
        "Rolling Pearson correlation between two Real sources. Both operands are required — there is no single "
        "natural default for a two-source stat."),
    Tag("covariance", made<make::covariance>, indicator, "rolling statistics", kReal, {kLeft, kRight, kPeriod},
        "Rolling population covariance between two Real sources — correlation without the normalisation, so it "
        "keeps the units and the magnitude. Both operands are required.",
        "0.69"),
    Tag("beta", made<make::beta>, indicator, "rolling statistics", kReal,
        {{"lhs", FieldType::node, Omitted::required, "The series being explained.", Slot::real},
         {"rhs", FieldType::node, Omitted::required, "The benchmark it is explained by.", Slot::real},
         kPeriod},
        "Rolling beta of `lhs` against `rhs` — the least-squares slope explaining the first series by the "
        "second, so the order is \"asset, then benchmark\" and swapping them is a different number. Feed "
        "returns (`!roc { period: 1 }`) rather than prices unless you want the price-level relationship: this "
        "takes what it is handed and does not difference behind your back. Reads `0` when the benchmark is "
        "flat over the window.",
        "0.69"),
    Tag("linreg_slope", made<linreg>, indicator, "linear regression", kReal, {kFitPeriod, kSeries},
        "Slope of the least-squares line fitting `source` against the bar index, in source units **per bar**. "
        "The trend primitive nothing else in the grammar can spell: no composition of lagged differences "
        "produces a regression. Pair it with `!linreg_r2` — `slope · r²` discounts a steep fit that nothing "
        "actually follows.",
        "0.69"),
    Tag("linreg_intercept", made<linreg, 1>, indicator, "linear regression", kReal, {kFitPeriod, kSeries},
        "The `!linreg_slope` fit evaluated at the **oldest** bar in the window — the level the current trend "
        "started from.",
        "0.69"),
    Tag("linreg_value", made<linreg, 2>, indicator, "linear regression", kReal, {kFitPeriod, kSeries},
        "The `!linreg_slope` fit evaluated at the **newest** bar in the window — a de-noised reading of the "
        "level now, and the least-squares counterpart of a moving average.",
        "0.69"),
    Tag("linreg_r2", made<linreg, 3>, indicator, "linear regression", kReal, {kFitPeriod, kSeries},
        "Coefficient of determination of the `!linreg_slope` fit, in `[0, 1]`: how much of the source's "
        "variation over the window a straight line accounts for.",
        "0.69"),
    Tag("variance_ratio", made<variance_ratio>, indicator, "rolling statistics", kReal,
        {kPeriod,
         {"lag", FieldType::positive_uint, 2u,
          "Differencing lag, in bars; defaults to `2`, the shortest horizon the ratio is defined over."},
         kSeries},
        "Lo-MacKinlay variance-ratio regime classifier (`> 1` trending, `< 1` mean-reverting) over the "
        "source's first differences. It reads a little above `1` on short windows, also of a random walk.")
        .weighing_its_fields(),
    Tag("cci", made<make::cci>, indicator, "oscillators", kReal,
        {{"period", FieldType::positive_uint, 20u, "Lookback window, in bars; defaults to `20`."}, kSeries},
        "Commodity Channel Index of `source` over `period`."),
    Tag("stochastic", made<make::stochastic>, indicator, "oscillators", kReal, {kPeriodOf14, kSeries},
        "Stochastic oscillator %K of `source` over `period`, in `[0, 1]`."),
    Tag("stoch_rsi", made<make::stoch_rsi>, indicator, "oscillators", kReal,
        {{"rsi_period", FieldType::positive_uint, 14u, "Period of the inner RSI."},
         {"stoch_period", FieldType::positive_uint, 14u, "Stochastic period applied over the RSI."},
         kSeries},
        "Stochastic RSI — the stochastic transform of an RSI of `source`."),
};

}  // namespace

// A view of static data, in the order of the rows above; it costs nothing to call and stays valid
// until the program ends.
std::span<const Tag> statistic_tags() { return kTags; }

}  // namespace torvex
