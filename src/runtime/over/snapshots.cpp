#include "runtime/over/node.h"
#include "snapshot/snapshot.h"

namespace torvex {

template struct OfReals<Snapshot>;
template struct OfBars<Snapshot>;
template struct OfAtoms<Snapshot>;

}  // namespace torvex
