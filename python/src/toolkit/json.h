// Python data as the values of documents and saved states.
#pragma once

#include "base/json.h"
#include "python/src/toolkit/convert.h"

namespace torvex::python {

// What becomes of a real. No Json holds one that is not finite: it is null, unless that would pass for a value which
// was left out.
using OfReal = Json (*)(double);

// Numbers stay whole or real as they are, and what can only be iterated becomes a list. Raises for anything else, and
// for data that contains itself.
Json py_to_json(
    PyObject* object, OfReal of_real = [](double real) { return Json(real); });

// The same for the entries of a dict. A key that is no text raises a TypeError with this message.
Json::Object members_of(PyObject* dict, const char* wrong_key);

// The `params` of a document: a dict with names as keys, or None for none.
Json::Object params_of(PyObject* object);

// Plain Python data: dicts list their keys in order, and whole numbers are no floats.
template <>
struct To<Json> {
    static Ref convert(const Json& value);
};

}  // namespace torvex::python
