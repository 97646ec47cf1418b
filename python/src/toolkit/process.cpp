// How the module bears that its process ends or forks while its threads work. The linker has it call these functions in
// place of those that they are named after.
#include "base/process.h"

#include <cstdint>
#include <unwind.h>

namespace torvex::python {

extern "C" {

// Static objects are never destroyed, for threads of a run may go on until the process has ended.
int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }

// An interpreter that shuts down ends every other thread that asks for its lock, by unwinding it. That would run into
// functions that nothing may leave, and drop references without the lock. Whoever unwinds asks here before he touches a
// function of the module, so the thread stays where it is until the process has ended.
using Personality = _Unwind_Reason_Code(int version, _Unwind_Action, _Unwind_Exception_Class,
                                        _Unwind_Exception*, _Unwind_Context*);
Personality __real___gxx_personality_v0, __wrap___gxx_personality_v0;
_Unwind_Reason_Code __wrap___gxx_personality_v0(int version, _Unwind_Action action,
                                                _Unwind_Exception_Class kind, _Unwind_Exception* exception,
                                                _Unwind_Context* function) {
    if (action & _UA_FORCE_UNWIND) wait_for_the_end();
    return __real___gxx_personality_v0(version, action, kind, exception, function);
}

// The process doesn't fork while a thread makes one of the static objects that are made at first use.
int __real___cxa_guard_acquire(std::int64_t* object);
void __real___cxa_guard_release(std::int64_t* object);
void __real___cxa_guard_abort(std::int64_t* object);
int __wrap___cxa_guard_acquire(std::int64_t* object) {
    NoFork::begin();
    const int is_to_make = __real___cxa_guard_acquire(object);
    if (!is_to_make) NoFork::end();
    return is_to_make;
}
void __wrap___cxa_guard_release(std::int64_t* object) {
    __real___cxa_guard_release(object);
    NoFork::end();
}
void __wrap___cxa_guard_abort(std::int64_t* object) {
    __real___cxa_guard_abort(object);
    NoFork::end();
}
}

}  // namespace torvex::python
