#include "indicators/bands.h"
#include "indicators/linreg.h"
#include "indicators/makers.h"
#include "indicators/moments.h"
#include "indicators/pairwise.h"
#include "indicators/percentile.h"
#include "indicators/variance_ratio.h"

namespace torvex::make {

OperatorOf<double(double)> stddev(std::uint64_t period) { return make_operator(StdDev(period)); }
OperatorOf<double(double)> skewness(std::uint64_t period) { return make_operator(Skewness(period)); }
OperatorOf<double(double)> kurtosis(std::uint64_t period) { return make_operator(Kurtosis(period)); }
OperatorOf<double(double)> zscore(std::uint64_t period) { return make_operator(ZScore(period)); }

OperatorOf<double(double)> percentile(std::uint64_t period, double pct) {
    return make_operator(Percentile(period, pct));
}
OperatorOf<double(double)> percentile_rank(std::uint64_t period) {
    return make_operator(PercentileRank(period));
}
OperatorOf<double(double)> variance_ratio(std::uint64_t period, std::uint64_t lag) {
    return make_operator(VarianceRatio(period, lag));
}

OperatorOf<Lines(double)> bollinger(std::uint64_t period, double k) {
    return make_operator(Bollinger(period, k));
}
OperatorOf<Lines(double)> linreg(std::uint64_t period) { return make_operator(LinReg(period)); }

OperatorOf<double(double, double)> correlation(std::uint64_t period) {
    return make_operator(Correlation(period));
}
OperatorOf<double(double, double)> covariance(std::uint64_t period) {
    return make_operator(Covariance(period));
}
OperatorOf<double(double, double)> beta(std::uint64_t period) { return make_operator(Beta(period)); }

}  // namespace torvex::make
