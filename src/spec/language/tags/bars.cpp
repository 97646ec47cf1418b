// Indicators of whole bars.
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Each row is matched with its maker while compiling: a parameter takes the first free field that
// suits it, and a field left over stops the build. The order within the braces therefore counts
// most where fields are alike, as `step` and `max` of `sar`, which are both numbers. Rows with
// `kPeriod` demand a period, while `atr`, `mfi` and `williams_r` fall back to 14. The mark on
// `sar` is set on a copy of the finished row, so it changes nothing in how the fields are matched.
constexpr Tag kTags[] = {
    Tag("atr", made<make::atr>, indicator, "bar indicators", kReal, {kWilderPeriod, kBars},
        "Average True Range over `period` — mean bar range in price units."),
    Tag("parkinson", made<make::parkinson>, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Parkinson high/low range volatility estimator over `period`."),
    Tag("garman_klass", made<make::garman_klass>, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Garman–Klass OHLC volatility estimator over `period`."),
    Tag("rogers_satchell", made<make::rogers_satchell>, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Rogers–Satchell drift-independent OHLC volatility estimator over `period`."),
    Tag("mfi", made<make::mfi>, indicator, "bar indicators", kReal, {kPeriodOf14, kBars},
        "Money Flow Index over `period`, in `[0, 100]` — a volume-weighted RSI."),
    Tag("williams_r", made<make::williams_r>, indicator, "oscillators", kReal, {kPeriodOf14, kBars},
        "Williams %R over `period`, in `[−100, 0]`."),
    Tag("obv", made<make::obv>, indicator, "bar indicators", kReal, {kBars},
        "On-Balance Volume — the running signed-volume accumulation."),
    Tag("vwap", made<make::vwap>, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Volume-Weighted Average Price over `period`."),
    Tag("ad", made<make::ad>, indicator, "bar indicators", kReal, {kBars},
        "Accumulation/Distribution line — the running money-flow accumulation."),
    Tag("true_range", made<make::true_range>, indicator, "bar indicators", kReal, {kBars},
        "True Range of the current bar, in price units."),
    Tag("sar", made<make::sar>, indicator, "trend / directional", kReal,
        {{"step", FieldType::number, 0.02, "Acceleration-factor increment."},
         {"max", FieldType::number, 0.2, "Acceleration-factor cap."},
         kBars},
        "Parabolic SAR — the trailing stop-and-reverse level.")
        .weighing_its_fields(),
};

}  // namespace

// The span points into a table with static storage, so the addresses that `expression_tags` takes
// from it stay valid after this returns.
std::span<const Tag> bar_tags() { return kTags; }

}  // namespace torvex
