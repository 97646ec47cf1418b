// Recipes for the size of a position, and what an embedded strategy was worth lately.
#include "indicators/sizing.h"

#include "spec/language/made.h"
#include "spec/language/tags/common.h"
#include "strategies/sizing.h"
#include "strategies/trailing.h"

namespace torvex {
namespace {

using enum Kind;

// A fraction, so 0.15 stands for 15 percent a year. By the formula in the `vol_target` row, with
// 252 bars a year and a deviation of 0.01 per bar, the yearly figure is about 0.159 and the size
// 0.15 / 0.159, or roughly 0.94.
constexpr WrittenField kTarget{"target", FieldType::number, Omitted::required,
                               "Target annualized volatility, as a fraction."};
// Required, because the right figure depends on the length of a bar as well as on the market. It
// enters the volatility formulas under a square root, so a figure four times too large halves the
// size.
constexpr WrittenField kBarsPerYear{"bars_per_year", FieldType::number, Omitted::required,
                                    "Bars per year, for annualizing (252 stocks, 365 crypto)."};
// Offered by `equity_vol_target` and `fractional_kelly`, the two recipes that learn from the
// strategy's own results. `vol_target` and `atr_risk` measure a price series, which exists without
// any trade, and so have no such field.
constexpr WrittenField kSeed{
    "seed", FieldType::number, 1.0,
    "Size used until the recipe has enough data to size itself. Both recipes measure something that "
    "only exists because the strategy traded, so without this they hold every entry forever (`sizing: "
    "None` skips the trade) and never trade at all."};
// Takes a whole strategy, not an expression. The five tags for trailing risk share it, and each of
// them measures that strategy's results and not those of the one being written.
constexpr WrittenField kStrategy{"strategy", FieldType::strategy, Omitted::required,
                                 "The embedded single-asset strategy whose equity curve this measures."};
// Has no default, so the author must choose how far back a sizing recipe looks. The trailing
// measures use `kPeriod` instead.
constexpr WrittenField kWindow{"window", FieldType::positive_uint, Omitted::required,
                               "Lookback window, in bars."};
// Belongs to `sharpe` and `sortino`, the two measures here that set a return against a riskless
// one.
constexpr WrittenField kRiskFreeRate{"risk_free_rate", FieldType::number, 0.0,
                                     "Annualized risk-free rate; defaults to `0` when omitted."};

// The recipes that read the strategy's book change the slot of `source` to none, while
// `vol_target` and `atr_risk` keep the one that `kOtherSeries` comes with. By the formulas in the
// rows, `atr_risk` with 0.01 at risk, a close of 100, a multiple of 2 and an ATR of 2.5 gives 1 /
// 5, a size of 0.2. `drawdown_throttle` expects drawdown as a negative number: at −0.05 with a
// maximum of 0.2 it gives 0.75, and from −0.2 downward it gives 0.
constexpr Tag kTags[] = {
    Tag("vol_target", made<vol_target>, function, "sizing helpers", kReal,
        {kTarget, kWindow, kBarsPerYear, kOtherSeries},
        "Inverse realized-vol sizing — `target / (stddev(log_returns(close), window) * sqrt(bars_per_year))`. "
        "`source` defaults to the strategy's own series; among many symbols `!pick { symbol: !slot SYM }` is "
        "that of each."),
    Tag("atr_risk", made<atr_risk>, function, "sizing helpers", kReal,
        {{"risk_frac", FieldType::number, Omitted::required, "Fraction of equity risked per trade."},
         {"period", FieldType::positive_uint, 14u, "ATR lookback window, in bars; defaults to Wilder's `14`."},
         {"atr_multiple", FieldType::number, Omitted::required, "Stop distance, as a multiple of ATR."},
         kOtherSeries},
        "Fixed per-trade risk sized by ATR — `risk_frac * close / (atr_multiple * ATR(period))`. `source` "
        "defaults to the strategy's own series; among many symbols `!pick { symbol: !slot SYM }` is that of "
        "each."),
    Tag("drawdown_throttle", made<drawdown_throttle>, function, "sizing helpers", kReal,
        {{"max_drawdown", FieldType::number, Omitted::required,
          "Drawdown fraction at which sizing throttles to zero."},
         kOtherSeries.giving(Slot::none)},
        "Drawdown-throttled sizing — `max(0, min(1, 1 + drawdown / max_drawdown))`. Reads the strategy's "
        "book, unless `source:` names another."),
    Tag("equity_vol_target", made<equity_vol_target>, function, "sizing helpers", kReal,
        {kTarget, kWindow, kBarsPerYear, kSeed, kOtherSeries.giving(Slot::none)},
        "Realized-vol targeting on the book's equity return series — `target / (stddev(return_per_bar, "
        "window) * sqrt(bars_per_year))`. Reads the strategy's book, unless `source:` names another."),
    Tag("fractional_kelly", made<fractional_kelly>, function, "sizing helpers", kReal,
        {{"kelly_fraction", FieldType::number, Omitted::required, "Fraction of the full Kelly stake to take."},
         kWindow,
         kSeed,
         kOtherSeries.giving(Slot::none)},
        "Fractional Kelly over the last `window` closed-trade returns — `kelly_fraction * mean / variance`, "
        "clamped to `>= 0`. Reads the strategy's book, unless `source:` names another."),
    Tag("sharpe", made<sharpe_of>, indicator, "trailing strategy risk", kReal,
        {kStrategy, kPeriod, kBarsPerYear, kRiskFreeRate},
        "Trailing annualized Sharpe of `strategy`'s equity curve over the last `period` bars."),
    Tag("sortino", made<sortino_of>, indicator, "trailing strategy risk", kReal,
        {kStrategy, kPeriod, kBarsPerYear, kRiskFreeRate},
        "Trailing annualized Sortino of `strategy`'s equity curve."),
    Tag("volatility", made<volatility_of>, indicator, "trailing strategy risk", kReal,
        {kStrategy, kPeriod, kBarsPerYear},
        "Trailing annualized volatility of `strategy`'s equity return stream."),
    Tag("max_drawdown", made<max_drawdown_of>, indicator, "trailing strategy risk", kReal, {kStrategy, kPeriod},
        "Trailing maximum drawdown of `strategy`'s equity curve, as a non-negative fraction."),
    Tag("calmar", made<calmar_of>, indicator, "trailing strategy risk", kReal,
        {kStrategy, kPeriod, kBarsPerYear},
        "Trailing Calmar (windowed CAGR / max drawdown) of `strategy`'s equity curve."),
};

}  // namespace

// Both groups, the sizing helpers and the trailing measures, go out in this one span over static
// data.
std::span<const Tag> sizing_tags() { return kTags; }

}  // namespace torvex
