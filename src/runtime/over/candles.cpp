#include "runtime/over/node.h"

namespace torvex {

template struct OfReals<Candle>;
template struct OfBars<Candle>;

}  // namespace torvex
