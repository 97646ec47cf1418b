// The functions about strategy documents.
#pragma once

#include "python/src/constructors/arguments.h"

namespace torvex::python {

Functions load_functions();
Functions check_functions();
Functions grammar_functions();

}  // namespace torvex::python
