#include "every_indicator.h"
#include "indicators/ema.h"
#include "indicators/sma.h"

namespace torvex {
namespace {

const IndicatorRow averages[] = {
    {"sma", [] { return over(Sma(5), close()); }},
    {"ema", [] { return over(Ema(5), close()); }},
};
INSTANTIATE_TEST_SUITE_P(Averages, EveryIndicator, testing::ValuesIn(averages), row_name);

}  // namespace
}  // namespace torvex
