#include "indicators/cci.h"
#include "indicators/makers.h"
#include "indicators/rsi.h"
#include "indicators/stochastic.h"
#include "runtime/piped.h"

namespace torvex::make {

OperatorOf<double(double)> rsi(std::uint64_t period) { return make_operator(Rsi(period)); }
OperatorOf<double(double)> cci(std::uint64_t period) { return make_operator(Cci(period)); }
OperatorOf<double(double)> stochastic(std::uint64_t period) { return make_operator(Stochastic(period)); }
OperatorOf<double(double)> stoch_rsi(std::uint64_t rsi_period, std::uint64_t stoch_period) {
    return piped(rsi(rsi_period), stochastic(stoch_period));
}

}  // namespace torvex::make
