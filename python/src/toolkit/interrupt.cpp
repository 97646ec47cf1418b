#include "python/src/toolkit/interrupt.h"

namespace torvex::python {
namespace {

thread_local PyObject* postponed = nullptr;  // no Ref: a thread may end when the interpreter is gone

}  // namespace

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

void postpone_signals() {
    if (PyErr_CheckSignals() == 0) return;
    add_note("the signal came during the run before this one, which had to end first");
    Py_XDECREF(std::exchange(postponed, take_exception().release()));
}

void raise_postponed() {
    if (!postponed) return;
    restore_exception(Ref::owned(std::exchange(postponed, nullptr)));
    throw PythonError();
}

bool InterruptibleBars::is_due() {
    using Clock = std::chrono::steady_clock;
    const std::uint64_t position = position_++;
    if (position % 4 != 0) return false;
    const Clock::time_point now = Clock::now();
    if (position % 4096 != 0 && now < next_look_) return false;
    next_look_ = now + std::chrono::milliseconds(100);
    return true;
}

}  // namespace torvex::python
