#include "indicators/sizing.h"

#include <numbers>

#include "indicators/makers.h"
#include "indicators/ops/arithmetic.h"
#include "runtime/leaves/constant.h"

namespace torvex {
namespace {

Chain<Snapshot, double> constant(double value) { return Value<Snapshot>(value); }

// A volatility that is zero but for rounding gives no size: it would be 10^15 times the account.
struct TargetOverVolatility : DivOp {
    MaybeReal push(double target, double volatility) const {
        return volatility < 1e-12 ? MaybeReal() : DivOp::push(target, volatility);
    }
};

}  // namespace

Chain<Snapshot, double> noting_percent(Chain<Snapshot, double> size, const char* name, double number,
                                       double from) {
    if (number >= from) size->own_shape().in_percent = name;
    return size;
}

Result<Chain<Snapshot, double>> atr_risk(Chain<Snapshot, Atom> source, std::uint64_t period, double risk_frac,
                                         double atr_multiple) {
    if (!(risk_frac > 0.0)) return refuse("risk_frac must be > 0");
    if (!(atr_multiple > 0.0)) return refuse("atr_multiple must be > 0");
    auto stake =
        over(make::mul(), over(make::field(BarField::close), source), constant(risk_frac / atr_multiple));
    auto range = over(make::atr(period), over(make::current(), std::move(source)));
    return noting_percent(over(make::div(), std::move(stake), std::move(range)), "risk_frac", risk_frac, 1.0);
}

Result<Chain<Snapshot, double>> vol_target_of_returns(Chain<Snapshot, double> returns, double target,
                                                      std::size_t window, double bars_per_year) {
    if (!(target > 0.0)) return refuse("target_annualized_vol must be > 0");
    if (!(bars_per_year > 0.0)) return refuse("bars_per_year must be > 0");
    auto volatility =
        over(make::mul(), over(make::stddev(window), std::move(returns)), constant(std::sqrt(bars_per_year)));
    auto size = over(TargetOverVolatility(), constant(target), std::move(volatility));
    size->own_shape().bars_per_year = bars_per_year;
    return noting_percent(std::move(size), "target", target, 2.0);
}

Result<Chain<Snapshot, double>> vol_target(Chain<Snapshot, Atom> source, double target, std::size_t window,
                                           double bars_per_year) {
    auto close = over(make::field(BarField::close), std::move(source));
    auto log_returns = over(make::diff(1), over(make::log(std::numbers::e), std::move(close)));
    return vol_target_of_returns(std::move(log_returns), target, window, bars_per_year);
}

}  // namespace torvex
