// Looks into what the caller passes as rows, whatever library it comes from.
#pragma once

#include <type_traits>

#include "python/src/toolkit/errors.h"

namespace torvex::python {

// What a look gives, or nothing where it fails: libraries differ in what their tables can tell.
template <class Look>
std::invoke_result_t<Look> tried(Look look) {
    try {
        return look();
    } catch (const PythonError&) {
        discard_exception();
        return {};
    }
}

inline bool has_columns(PyObject* data) {
    return tried([&] { return static_cast<bool>(Ref::owned(PyObject_GetAttrString(data, "columns"))); });
}
inline bool is_table(PyObject* data) { return PyDict_Check(data) || has_columns(data); }

}  // namespace torvex::python
