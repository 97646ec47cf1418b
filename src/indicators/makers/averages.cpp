#include "indicators/ema.h"
#include "indicators/hma.h"
#include "indicators/macd.h"
#include "indicators/makers.h"
#include "indicators/rma.h"
#include "indicators/sma.h"

namespace torvex::make {

OperatorOf<double(double)> sma(std::uint64_t period) { return make_operator(Sma(period)); }
OperatorOf<double(double)> ema(std::uint64_t period) { return make_operator(Ema(period)); }
OperatorOf<double(double)> rma(std::uint64_t period) { return make_operator(Rma(period)); }
OperatorOf<double(double)> wma(std::uint64_t period) { return make_operator(Wma(period)); }
OperatorOf<double(double)> hma(std::uint64_t period) { return make_operator(Hma(period)); }

OperatorOf<Lines(double)> macd(std::uint64_t fast, std::uint64_t slow, std::uint64_t signal) {
    return make_operator(Macd(fast, slow, signal));
}

}  // namespace torvex::make
