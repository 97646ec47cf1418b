#include "python/src/toolkit/lock.h"

#include <chrono>
#include <thread>

namespace torvex::python {
namespace {

// An interpreter that shuts down ends every other thread that asks for its lock, by unwinding it. That would
// run into functions that nothing may leave, and abort the process; so the thread waits here until the process
// has ended.
auto or_wait_for_the_end(auto take_lock) {
    try {
        return take_lock();
    } catch (...) {
        for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
    }
}

}  // namespace

LockReleased::~LockReleased() {
    or_wait_for_the_end([&] { PyEval_RestoreThread(thread_); });
}

LockHeld::LockHeld() : state_(or_wait_for_the_end([] { return PyGILState_Ensure(); })) {}

}  // namespace torvex::python
