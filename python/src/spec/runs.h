// How documents are run from Python: once, in parts that go on from each other, and against chance.
#pragma once

#include "python/src/spec/documents.h"

namespace torvex::python {

// Methods of StrategySpec.
Functions run_methods();

// What a universe shares, as a function of the module.
Functions overlap_functions();

}  // namespace torvex::python
