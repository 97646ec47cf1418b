#include "indicators/lookback.h"

#include "indicators/extremes.h"
#include "indicators/makers.h"

namespace torvex::make {

OperatorOf<double(double)> lag(std::uint64_t period) { return make_operator(Lag(period)); }
OperatorOf<double(double)> diff(std::uint64_t period) { return make_operator(Diff(period)); }
OperatorOf<double(double)> ratio(std::uint64_t period) { return make_operator(Ratio(period)); }
OperatorOf<double(double)> roc(std::uint64_t period) { return make_operator(Roc(period)); }

OperatorOf<double(double)> rolling_max(std::uint64_t period) { return make_operator(RollingMax(period)); }
OperatorOf<double(double)> rolling_min(std::uint64_t period) { return make_operator(RollingMin(period)); }
OperatorOf<double(double)> bars_since_high(std::uint64_t period) {
    return make_operator(BarsSinceHigh(period));
}
OperatorOf<double(double)> bars_since_low(std::uint64_t period) { return make_operator(BarsSinceLow(period)); }

}  // namespace torvex::make
