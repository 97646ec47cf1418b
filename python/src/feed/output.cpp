#include "python/src/feed/output.h"

#include "python/src/feed/tables.h"

namespace torvex::python {
namespace {

Ref call_with(const Ref& function, const Ref& argument, const char* keyword, const Ref& value) {
    const Ref keywords = Ref::owned(PyDict_New());
    if (value) checked(PyDict_SetItemString(keywords.get(), keyword, value.get()));
    return Ref::owned(PyObject_Call(function.get(), tuple_of(argument).get(), keywords.get()));
}

}  // namespace

Ref import_if_there(const char* module) { return probed(PyImport_ImportModule(module)); }

NumpyArray::NumpyArray(const Ref& numpy, const Ref& shape, const char* dtype)
    : array_(call_with(attribute(numpy.get(), "empty"), shape, "dtype", attribute(numpy.get(), dtype))),
      buffer_(array_.get(), PyBUF_FULL) {}

void NumpyArray::raise_not_writable() { raise(PyExc_TypeError, "numpy array is not writable"); }

OutputKind::OutputKind(PyObject* input) : library_(library_of(input)) {
    if (library_ == "pandas") index_ = probed(PyObject_GetAttrString(input, "index"));
}

Ref OutputKind::wrapped(const char* type, const Ref& values) const {
    if (is_plain()) return values;
    return call_with(attribute(import(library_.c_str()).get(), type), values, "index", index_);
}

}  // namespace torvex::python
