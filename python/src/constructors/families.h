// The functions that build indicators, by family.
#pragma once

#include "python/src/constructors/arguments.h"

namespace torvex::python {

// Lets the module gather its constructors family by family: each function returns a Functions
// table, as calendar_functions does with Python names, signatures and documentation.
Functions leaf_functions();
Functions average_functions();
Functions statistic_functions();
Functions oscillator_functions();
Functions bar_functions();
Functions channel_functions();
Functions calendar_functions();
Functions logic_functions();
Functions bar_builder_functions();
Functions overlay_functions();
Functions sizing_functions();
Functions computed_overlay_functions();

}  // namespace torvex::python
