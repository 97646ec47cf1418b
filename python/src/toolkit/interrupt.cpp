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

// The interpreter can only tell of an interruption by forgetting it.
bool is_interrupted() {
    const LockHeld lock;
    if (!PyOS_InterruptOccurred()) return false;
    PyErr_SetInterrupt();
    return true;
}
void raise_signals() {
    if (PyErr_CheckSignals() != 0) throw PythonError();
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
