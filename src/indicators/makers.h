// Every indicator by its name, for the functions of Python and the tags of strategy documents alike.
//
// A maker turns parameters into an operator, which goes over chains of any root: over(make::sma(20), close).
// The makers are grouped here by what they take and give, and stand in makers/ by family, where each indicator
// is compiled once for all who use it. What is made of several chains is in indicators/recipes.h.
//
// A period of 0, or what indicators/parameters.h refuses, is an InvariantFailure.
#pragma once

#include "indicators/calendar.h"
#include "indicators/ops/tolerance.h"
#include "runtime/leaves/bar_field.h"

namespace torvex::make {

// --- one series -------------------------------------------------------------------------------------------

using OfSeries = OperatorOf<double(double)>();
OfSeries abs, sign, sqrt, tanh, sigmoid, cum_sum, cum_max, cum_min, latch;

using OfPeriod = OperatorOf<double(double)>(std::uint64_t period);
OfPeriod sma, ema, rma, wma, hma;
OfPeriod stddev, skewness, kurtosis, zscore, percentile_rank;
OfPeriod rsi, cci, stochastic;
OfPeriod lag, diff, ratio, roc, rolling_max, rolling_min, bars_since_high, bars_since_low;

OperatorOf<double(double)> log(double base), exp(double base);
OperatorOf<double(double)> percentile(std::uint64_t period, double pct);
OperatorOf<double(double)> variance_ratio(std::uint64_t period, std::uint64_t lag);
OperatorOf<double(double)> stoch_rsi(std::uint64_t rsi_period, std::uint64_t stoch_period);

OperatorOf<Lines(double)> macd(std::uint64_t fast, std::uint64_t slow, std::uint64_t signal);
OperatorOf<Lines(double)> bollinger(std::uint64_t period, double k);
OperatorOf<Lines(double)> linreg(std::uint64_t period);

// --- two series -------------------------------------------------------------------------------------------

using OfPair = OperatorOf<double(double, double)>();
OfPair add, sub, mul, div, pow, max, min;

using OfPairAndPeriod = OperatorOf<double(double, double)>(std::uint64_t period);
OfPairAndPeriod correlation, covariance, beta;

using Comparing = OperatorOf<bool(double, double)>(Tolerance tolerance);
Comparing gt, lt, ge, le, eq, ne, crosses_above, crosses_below;
Comparing document_crosses_above, document_crosses_below;  // which are saved in another form

using ComparingTexts = OperatorOf<bool(SharedText, SharedText)>();
ComparingTexts same_text, other_text;

// --- signals ----------------------------------------------------------------------------------------------

using Connecting = OperatorOf<bool(bool, bool)>();
Connecting and_, or_, xor_;

using OfSignal = OperatorOf<bool(bool)>();
OfSignal not_, signal_changed, became_true, became_false, signal_latch;

OperatorOf<bool(double)> changed();
OperatorOf<double(bool)> bars_since();
OperatorOf<double(bool, double, double)> if_else();
OperatorOf<bool()> every(std::uint64_t period);

// --- whole bars -------------------------------------------------------------------------------------------

using OfBars = OperatorOf<double(Candle)>();
OfBars true_range, obv, ad;

using OfBarsAndPeriod = OperatorOf<double(Candle)>(std::uint64_t period);
OfBarsAndPeriod atr, parkinson, garman_klass, rogers_satchell, mfi, williams_r, vwap;

using LinesOfBars = OperatorOf<Lines(Candle)>(std::uint64_t period);
LinesOfBars dmi, adx, aroon;

// Refuses what makes no sense, in words for the user.
Result<OperatorOf<double(Candle)>> sar(double step, double max);

OperatorOf<Candle(Candle)> resample(std::uint64_t every);
OperatorOf<Candle(Candle)> volume_bars(double threshold), dollar_bars(double threshold);

// --- what an atom carries ---------------------------------------------------------------------------------

OperatorOf<Candle(Atom)> current();
OperatorOf<double(Atom)> field(BarField field);

OperatorOf<Timestamp(Atom)> time();
OperatorOf<double(Atom)> calendar(CalendarField field);
OperatorOf<bool(Atom)> rollover(CalendarField field);  // the bars on which it changes
OperatorOf<bool(Atom)> is_weekday(), is_weekend();

// The overlay column of that name, read as what it holds.
using ColumnReader =  // in the order of OverlayType
    std::variant<OperatorOf<double(Atom)>, OperatorOf<bool(Atom)>, OperatorOf<SharedText(Atom)>>;
ColumnReader column(const Schema::Column& column);

}  // namespace torvex::make
