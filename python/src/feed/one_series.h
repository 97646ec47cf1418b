// A frame of several symbols would run as if it were the prices of one, which jump from one to the next.
#pragma once

#include "python/src/toolkit/python.h"

namespace torvex::python {

// Refuses rows whose index or whose column of symbols names several, and tells how to get those of one.
void expect_one_series(PyObject* rows);

}  // namespace torvex::python
