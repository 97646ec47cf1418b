#include "runtime/over/node.h"

namespace torvex {

template struct OfReals<double>;

}  // namespace torvex
