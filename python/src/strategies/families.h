// The functions of the module that make strategies and what belongs to them.
#pragma once

#include "python/src/constructors/arguments.h"

namespace torvex::python {

Functions selection_functions();
Functions preset_functions();
Functions metric_functions();

}  // namespace torvex::python
