// Single lines of what gives several: MACD, bands, directional movement, Aroon.
#include "indicators/recipes.h"
#include "spec/language/made.h"
#include "spec/language/tags/common.h"

namespace torvex {
namespace {

using enum Kind;

// Gives `keltner` plain parameter types for the three rows that use it. The series come first here
// and the numbers after, while the rows list the numbers first; within each group the order
// agrees. The two periods have the same type, so swapping them would compile and quietly give
// other bands.
Chain<Snapshot, Lines> keltner_bands(Chain<Snapshot, double> source, Chain<Snapshot, Candle> bars,
                                     std::uint64_t ema_period, std::uint64_t atr_period, double multiplier) {
    // The chains are taken by value and moved on, so neither may be used after this call.
    return keltner(std::move(source), std::move(bars), ema_period, atr_period, multiplier);
}
// `high` and `low` are both chains of doubles, and nothing but their order tells them apart. It
// must agree with the order of `kHighs` and `kLows` in the rows.
Chain<Snapshot, Lines> donchian_bands(Chain<Snapshot, double> high, Chain<Snapshot, double> low,
                                      std::uint64_t period) {
    return donchian(std::move(high), std::move(low), period);
}

// Shared by the three MACD rows, so that the line, its signal and the histogram agree when an
// author leaves the periods out. Changing a default here changes all three at once.
constexpr WrittenField kFast{"fast", FieldType::positive_uint, 12u, "Fast EMA period."};
constexpr WrittenField kSlow{"slow", FieldType::positive_uint, 26u, "Slow EMA period."};
// Part of the `macd_line` row too, although that line is described by the fast and slow averages
// alone: all three rows call the same maker and so offer the same fields.
constexpr WrittenField kSignal{"signal", FieldType::positive_uint, 9u, "Signal EMA period."};
// The Bollinger window. `kBreakoutPeriod` has the same key and default and differs in its help, so
// a change to one doesn't reach the other.
constexpr WrittenField kBandPeriod{"period", FieldType::positive_uint, 20u, "Lookback window, in bars."};
// A number and not a whole count, so 2.5 is allowed. With an average of 100, a deviation of 3 and
// `k` at 2, the bands lie at 94 and 106.
constexpr WrittenField kDeviations{"k", FieldType::number, 2.0, "Band half-width, in standard deviations."};
// Sets the middle band and nothing else; the width has its own period in `kAtrPeriod`, so the two
// can be tuned apart.
constexpr WrittenField kEmaPeriod{"ema_period", FieldType::positive_uint, 20u,
                                  "EMA period of the middle band."};
constexpr WrittenField kAtrPeriod{"atr_period", FieldType::positive_uint, 10u,
                                  "ATR period setting the channel width."};
// With a middle of 100 and an ATR of 1.5, the default of 2 puts the bands at 97 and 103.
constexpr WrittenField kMultiplier{"multiplier", FieldType::number, 2.0,
                                   "Channel half-width, as a multiple of ATR."};
// The default is written as a tag in the document's own language, not as a value. The slot asks
// for a whole candle because an average true range needs the high, the low and the close, which a
// single series of numbers can't supply.
constexpr WrittenField kCandles{"candle_source", FieldType::node, "!current",
                                "Bar source — the whole candle; defaults to the current bar when omitted.",
                                Slot::candle};
// Belongs to the three Donchian rows.
constexpr WrittenField kBreakoutPeriod{"period", FieldType::positive_uint, 20u,
                                       "Lookback window, in bars; defaults to the Turtle `20`."};
// Any series of numbers will do in place of the default. Writing `!close` for both `high` and
// `low`, say, makes a channel of closing prices.
constexpr WrittenField kHighs{"high", FieldType::node, "!high",
                              "The high series; defaults to `!high` when omitted.", Slot::real};
constexpr WrittenField kLows{"low", FieldType::node, "!low", "The low series; defaults to `!low` when omitted.",
                             Slot::real};

constexpr Tag kTags[] = {
    Tag("macd_line", made<make::macd>, indicator, "macd", kReal, {kFast, kSlow, kSignal, kSeries},
        "MACD line: `EMA(fast) − EMA(slow)` of `source`."),
    Tag("macd_signal", made<make::macd, 1>, indicator, "macd", kReal, {kFast, kSlow, kSignal, kSeries},
        "MACD signal line: the `signal`-period EMA of the MACD line."),
    Tag("macd_histogram", made<make::macd, 2>, indicator, "macd", kReal, {kFast, kSlow, kSignal, kSeries},
        "MACD histogram: the MACD line minus its signal line."),
    Tag("bb_upper", made<make::bollinger>, indicator, "bands", kReal, {kBandPeriod, kDeviations, kSeries},
        "Bollinger upper band: `SMA(period) + k · stddev`."),
    Tag("bb_middle", made<make::bollinger, 1>, indicator, "bands", kReal, {kBandPeriod, kDeviations, kSeries},
        "Bollinger middle band: the `period`-bar SMA of `source`."),
    Tag("bb_lower", made<make::bollinger, 2>, indicator, "bands", kReal, {kBandPeriod, kDeviations, kSeries},
        "Bollinger lower band: `SMA(period) − k · stddev`."),
    Tag("keltner_upper", made<keltner_bands>, indicator, "bands", kReal,
        {kEmaPeriod, kAtrPeriod, kMultiplier, kSeries, kCandles},
        "Keltner upper band: the EMA middle plus `multiplier · ATR`."),
    Tag("keltner_middle", made<keltner_bands, 1>, indicator, "bands", kReal,
        {kEmaPeriod, kAtrPeriod, kMultiplier, kSeries, kCandles},
        "Keltner middle band: the `ema_period` EMA of `source`."),
    Tag("keltner_lower", made<keltner_bands, 2>, indicator, "bands", kReal,
        {kEmaPeriod, kAtrPeriod, kMultiplier, kSeries, kCandles},
        "Keltner lower band: the EMA middle minus `multiplier · ATR`."),
    Tag("donchian_upper", made<donchian_bands>, indicator, "bands", kReal, {kBreakoutPeriod, kHighs, kLows},
        "Donchian upper channel: the highest `high` over `period` bars."),
    Tag("donchian_middle", made<donchian_bands, 1>, indicator, "bands", kReal, {kBreakoutPeriod, kHighs, kLows},
        "Donchian middle channel: the mean of the upper and lower bands."),
    Tag("donchian_lower", made<donchian_bands, 2>, indicator, "bands", kReal, {kBreakoutPeriod, kHighs, kLows},
        "Donchian lower channel: the lowest `low` over `period` bars."),
    Tag("adx", made<make::adx, 2>, indicator, "trend / directional", kReal, {kWilderPeriod, kBars},
        "Average Directional Index over `period` — trend strength, in `[0, 100]`."),
    Tag("plus_di", made<make::adx>, indicator, "trend / directional", kReal, {kWilderPeriod, kBars},
        "Positive Directional Indicator (+DI) over `period`."),
    Tag("minus_di", made<make::adx, 1>, indicator, "trend / directional", kReal, {kWilderPeriod, kBars},
        "Negative Directional Indicator (−DI) over `period`."),
    Tag("dmi_plus_di", made<make::dmi>, indicator, "trend / directional", kReal, {kWilderPeriod, kBars},
        "Directional Movement +DI over `period` (the DMI system's variant)."),
    Tag("dmi_minus_di", made<make::dmi, 1>, indicator, "trend / directional", kReal, {kWilderPeriod, kBars},
        "Directional Movement −DI over `period` (the DMI system's variant)."),
    Tag("aroon_up", made<make::aroon>, indicator, "trend / directional", kReal, {kPeriodOf14, kBars},
        "Aroon Up over `period`, in `[0, 100]` — recency of the period high."),
    Tag("aroon_down", made<make::aroon, 1>, indicator, "trend / directional", kReal, {kPeriodOf14, kBars},
        "Aroon Down over `period`, in `[0, 100]` — recency of the period low."),
    Tag("aroon_oscillator", made<make::aroon, 2>, indicator, "trend / directional", kReal, {kPeriodOf14, kBars},
        "Aroon Oscillator: Aroon Up minus Aroon Down."),
};

}  // namespace

// The order of the rows carries no meaning for the lines they pick, since each row names its own
// number.
std::span<const Tag> line_tags() { return kTags; }

}  // namespace torvex
