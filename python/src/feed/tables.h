// Looks into what the caller passes as rows, whatever library it comes from.
#pragma once

#include <type_traits>

#include "python/src/toolkit/convert.h"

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

// Whether a series of polars has any. To fill or to drop none takes it longer than a feed.
inline bool has_nulls(PyObject* series) {
    return From<std::int64_t>::convert(call(attribute(series, "null_count").get()).get()) > 0;
}

// "pandas" or "polars", if the object is of theirs.
inline std::string library_of(PyObject* object) {
    const std::string module = tried([&] {
        return std::string(
            text_of(attribute(reinterpret_cast<PyObject*>(Py_TYPE(object)), "__module__").get()));
    });
    const std::string package = module.substr(0, module.find('.'));
    return package == "pandas" || package == "polars" ? package : "";
}

// A frame or a dict of columns. Other rows, such as a series or a list, are no table.
class Table {
public:
    explicit Table(PyObject* rows)
        : rows_(rows),
          is_table_(PyDict_Check(rows) || probed(PyObject_GetAttrString(rows, "columns"))),
          knows_names_(PyDict_CheckExact(rows) || !library_of(rows).empty()) {}

    explicit operator bool() const { return is_table_; }
    PyObject* rows() const { return rows_; }

    // Null where no column has this name. To be refused takes longer than to ask whether it is there, but others than
    // the usual tables may make a column only when it is wanted.
    Ref column(std::string_view name) const {
        const Ref key = to_python(name);
        if (!is_table_ || (knows_names_ && !checked(PySequence_Contains(rows_, key.get())))) return {};
        return probed(PyObject_GetItem(rows_, key.get()));
    }

private:
    PyObject* rows_;  // lent by the caller
    bool is_table_, knows_names_;
};

}  // namespace torvex::python
