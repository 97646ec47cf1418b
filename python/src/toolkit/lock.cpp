#include "python/src/toolkit/lock.h"

#include <chrono>
#include <thread>

namespace torvex::python {
namespace {

[[noreturn]] void wait_for_the_end() {
    for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
}

// An interpreter that shuts down ends every other thread that asks for its lock, by unwinding it. That would
// run into functions that nothing may leave, and abort the process; so the thread waits here until the process
// has ended. One that has shut down knows no thread any more, and must not be asked.
auto or_wait_for_the_end(auto take_lock) {
    if (!Py_IsInitialized() && !PyGILState_GetThisThreadState()) wait_for_the_end();
    try {
        return take_lock();
    } catch (...) {
        wait_for_the_end();
    }
}

}  // namespace

LockReleased::~LockReleased() {
    or_wait_for_the_end([&] { PyEval_RestoreThread(thread_); });
}

LockHeld::LockHeld() : state_(or_wait_for_the_end([] { return PyGILState_Ensure(); })) {}

}  // namespace torvex::python

// The linker has all of the module's static objects call this to be destroyed at the end. They never are, for threads of
// a run may go on until the process has ended.
extern "C" int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
