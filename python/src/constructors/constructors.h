// The functions of the module that build indicators. Each reads its arguments in the order of its signature, checks
// their values, and puts a core over copies of the chains it was given.
#pragma once

#include "classes/handles.h"

namespace torvex::python {

// Leaves.
template <BarField field>
AnySource bar_field(Arguments& arguments);
AnySource identity(Arguments& arguments);
AnySource value_source(Arguments& arguments);

// Moving averages.
AnySource sma(Arguments& arguments);
AnySource ema(Arguments& arguments);

}  // namespace torvex::python
