// The dates of the rows of a frame or a series. Nothing is computed of them, but they tell whether the rows are in order.
#pragma once

#include "evaluation/bar_doubts.h"
#include "python/src/toolkit/python.h"

namespace torvex::python {

// They are the index of pandas, or a column `date` or `time`.
Doubts doubts_about_dates(PyObject* rows);

}  // namespace torvex::python
