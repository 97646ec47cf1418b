#include "python/src/toolkit/interrupt.h"

namespace torvex::python {

bool SweepInterrupt::look() {
    const LockHeld lock;
    if (PyErr_CheckSignals() == 0) return false;
    exception_ = take_exception();
    return true;
}

void SweepInterrupt::raise_if_interrupted() {
    if (!exception_) return;
    restore_exception(std::exchange(exception_, {}));
    throw PythonError();
}

}  // namespace torvex::python
