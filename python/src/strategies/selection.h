// The rules by which a basket selects its symbols, read from the arguments of the functions and methods that
// make them.
#pragma once

#include "python/src/strategies/builders.h"

namespace torvex::python {

Selection top_bottom(Arguments& arguments);
Selection threshold(Arguments& arguments);
Selection quantile(Arguments& arguments);

}  // namespace torvex::python
