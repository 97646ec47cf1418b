// What a report holds beside the arguments of its constructor, as pickles keep it. The classes of these values
// cannot be called from Python, so a pickle holds tuples.
#pragma once

#include "backtest/run_report.h"
#include "python/src/toolkit/python.h"

namespace torvex::python {

Ref pickled_details(const RunReport& report);
void unpickle_details(PyObject* details, RunReport& report);

}  // namespace torvex::python
