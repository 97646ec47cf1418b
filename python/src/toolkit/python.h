// The interpreter, through the interface that stays the same from 3.11 on, and references that count
// themselves.
#pragma once

#define PY_SSIZE_T_CLEAN
#define Py_LIMITED_API 0x030B0000
#include <Python.h>

#include <utility>

namespace torvex::python {

// Thrown when the interpreter holds an error. The boundary to the interpreter leaves that error as it is.
struct PythonError {};

// An owned reference. It must be dropped while the interpreter lock is held.
class Ref {
public:
    Ref() = default;
    Ref(const Ref& other) : object_(other.object_) { Py_XINCREF(object_); }
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~Ref() { Py_XDECREF(object_); }

    static Ref to(PyObject* borrowed) {
        Py_XINCREF(borrowed);
        return Ref(borrowed);
    }
    // Takes over what a call into the interpreter returned; null means that it raised.
    static Ref owned(PyObject* returned) {
        if (!returned) throw PythonError();
        return Ref(returned);
    }

    PyObject* get() const { return object_; }
    PyObject* release() { return std::exchange(object_, nullptr); }
    explicit operator bool() const { return object_; }

private:
    explicit Ref(PyObject* object) : object_(object) {}
    PyObject* object_ = nullptr;
};

// Checks a call that returns a negative number when it raises.
inline int checked(int result) {
    if (result < 0) throw PythonError();
    return result;
}

inline Ref attribute(PyObject* object, const char* name) {
    return Ref::owned(PyObject_GetAttrString(object, name));
}
inline Ref import(const char* module) { return Ref::owned(PyImport_ImportModule(module)); }

template <class... Arguments>
Ref call(PyObject* function, const Arguments&... arguments) {
    return Ref::owned(PyObject_CallFunctionObjArgs(function, arguments.get()..., nullptr));
}

}  // namespace torvex::python
