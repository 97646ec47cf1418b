#include "python/src/toolkit/lock.h"

#include "base/process.h"

namespace torvex::python {
namespace {

// An interpreter that has shut down knows no thread any more, and must not be asked for its lock.
void wait_if_it_is_gone() {
    if (!Py_IsInitialized() && !PyGILState_GetThisThreadState()) wait_for_the_end();
}

}  // namespace

LockReleased::~LockReleased() {
    wait_if_it_is_gone();
    PyEval_RestoreThread(thread_);
}

LockHeld::LockHeld() : state_((wait_if_it_is_gone(), PyGILState_Ensure())) {}

}  // namespace torvex::python
