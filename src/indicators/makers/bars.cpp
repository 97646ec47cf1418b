#include "indicators/adx.h"
#include "indicators/aroon.h"
#include "indicators/atr.h"
#include "indicators/makers.h"
#include "indicators/mfi.h"
#include "indicators/range_volatility.h"
#include "indicators/sar.h"
#include "indicators/volume_lines.h"
#include "indicators/vwap.h"
#include "indicators/williams_r.h"
#include "runtime/piped.h"

namespace torvex::make {

OperatorOf<double(Candle)> true_range() { return make_operator(TrueRange()); }
OperatorOf<double(Candle)> atr(std::uint64_t period) { return make_operator(Atr(period)); }
OperatorOf<double(Candle)> parkinson(std::uint64_t period) { return make_operator(Parkinson(period)); }
OperatorOf<double(Candle)> garman_klass(std::uint64_t period) { return make_operator(GarmanKlass(period)); }
OperatorOf<double(Candle)> rogers_satchell(std::uint64_t period) {
    return make_operator(RogersSatchell(period));
}
OperatorOf<double(Candle)> williams_r(std::uint64_t period) { return make_operator(WilliamsR(period)); }

OperatorOf<double(Candle)> obv() { return make_operator(Obv()); }
OperatorOf<double(Candle)> ad() { return make_operator(Ad()); }
OperatorOf<double(Candle)> mfi(std::uint64_t period) { return make_operator(Mfi(period)); }
OperatorOf<double(Candle)> vwap(std::uint64_t period) { return make_operator(Vwap(period)); }

OperatorOf<Lines(Candle)> dmi(std::uint64_t period) { return make_operator(Dmi(period)); }
OperatorOf<Lines(Candle)> adx(std::uint64_t period) { return piped(dmi(period), make_operator(Adx(period))); }
OperatorOf<Lines(Candle)> aroon(std::uint64_t period) { return make_operator(Aroon(period)); }

Result<OperatorOf<double(Candle)>> sar(double step, double max) {
    Result<Sar> sar = Sar::with(step, max);
    if (!sar) return std::unexpected(std::move(sar.error()));
    return make_operator(std::move(*sar));
}

}  // namespace torvex::make
