#include "runtime/over/node.h"

namespace torvex {

template struct OfReals<Atom>;
template struct OfBars<Atom>;
template struct OfAtoms<Atom>;

}  // namespace torvex
