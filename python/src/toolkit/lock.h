// The interpreter lock. A long run releases it, so that Python's other threads go on; whatever runs Python code
// or touches a Python object meanwhile takes it first.
#pragma once

#include <memory>

#include "python/src/toolkit/python.h"

namespace torvex::python {

// Releases the lock that this thread holds, until the end of the scope.
class LockReleased {
public:
    LockReleased() : thread_(PyEval_SaveThread()) {}
    LockReleased(const LockReleased&) = delete;
    ~LockReleased();

private:
    PyThreadState* thread_;
};

// Holds the lock until the end of the scope, on any thread, whether or not it held the lock before.
class LockHeld {
public:
    LockHeld();
    LockHeld(const LockHeld&) = delete;
    ~LockHeld() { PyGILState_Release(state_); }

private:
    PyGILState_STATE state_;
};

// A reference that the engine can keep: it may be copied and dropped on any thread, with the lock or without.
class KeptRef {
public:
    explicit KeptRef(Ref object)
        : object_(object.release(), [](PyObject* kept) {
              const LockHeld lock;
              Py_DECREF(kept);
          }) {}
    PyObject* get() const { return object_.get(); }

private:
    std::shared_ptr<PyObject> object_;
};

}  // namespace torvex::python
