// Names that people look for in the module, and that it lacks.
#pragma once

#include "python/src/toolkit/python.h"

namespace torvex::python {

// The function __getattr__ of a module: refuses the name as Python does, and tells what takes its place.
PyObject* refuse_absent_name(PyObject* module, PyObject* name);

}  // namespace torvex::python
