// The standard normal distribution.
#pragma once

namespace torvex {

double normal_cdf(double z);
double normal_quantile(double p);  // for p above 0 and below 1

}  // namespace torvex
