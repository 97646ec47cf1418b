#include "spec/language/tags/fields.h"

namespace torvex {
namespace {

using enum Kind;

constexpr Tag kTags[] = {
    Tag("atr", nullptr, indicator, "bar indicators", kReal, {kWilderPeriod, kBars},
        "Average True Range over `period` — mean bar range in price units."),
    Tag("parkinson", nullptr, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Parkinson high/low range volatility estimator over `period`."),
    Tag("garman_klass", nullptr, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Garman–Klass OHLC volatility estimator over `period`."),
    Tag("rogers_satchell", nullptr, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Rogers–Satchell drift-independent OHLC volatility estimator over `period`."),
    Tag("mfi", nullptr, indicator, "bar indicators", kReal, {kPeriodOf14, kBars},
        "Money Flow Index over `period`, in `[0, 100]` — a volume-weighted RSI."),
    Tag("williams_r", nullptr, indicator, "oscillators", kReal, {kPeriodOf14, kBars},
        "Williams %R over `period`, in `[−100, 0]`."),
    Tag("obv", nullptr, indicator, "bar indicators", kReal, {kBars},
        "On-Balance Volume — the running signed-volume accumulation."),
    Tag("vwap", nullptr, indicator, "bar indicators", kReal, {kPeriod, kBars},
        "Volume-Weighted Average Price over `period`."),
    Tag("ad", nullptr, indicator, "bar indicators", kReal, {kBars},
        "Accumulation/Distribution line — the running money-flow accumulation."),
    Tag("true_range", nullptr, indicator, "bar indicators", kReal, {kBars},
        "True Range of the current bar, in price units."),
    Tag("sar", nullptr, indicator, "trend / directional", kReal,
        {{"step", FieldType::number, 0.02, "Acceleration-factor increment."},
         {"max", FieldType::number, 0.2, "Acceleration-factor cap."},
         kBars},
        "Parabolic SAR — the trailing stop-and-reverse level."),
};

}  // namespace

std::span<const Tag> bar_tags() { return kTags; }

}  // namespace torvex
