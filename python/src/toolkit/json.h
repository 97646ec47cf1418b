// Python data as the values of documents and saved states.
#pragma once

#include "base/json.h"
#include "python/src/toolkit/python.h"

namespace torvex::python {

// Numbers stay whole or real as they are; what can only be iterated becomes a list, and a real that is not
// finite null. Raises for anything else, and for data that contains itself.
Json py_to_json(PyObject* object);

// The same as plain Python data: a dict has the keys in their sorted order.
Ref json_to_py(const Json& value);

}  // namespace torvex::python
