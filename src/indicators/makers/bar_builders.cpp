#include "indicators/accumulate.h"
#include "indicators/makers.h"
#include "indicators/resample.h"

namespace torvex::make {

OperatorOf<Candle(Candle)> resample(std::uint64_t every) { return make_operator(Resample(every)); }
OperatorOf<Candle(Candle)> volume_bars(double threshold) {
    return make_operator(Accumulate<VolumeMeasure>(threshold));
}
OperatorOf<Candle(Candle)> dollar_bars(double threshold) {
    return make_operator(Accumulate<DollarMeasure>(threshold));
}

}  // namespace torvex::make
