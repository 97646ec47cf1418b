// A library of the machine that is loaded when it is first needed: importing the module does not wait for it.
#pragma once

#include <dlfcn.h>

namespace torvex {

class Library {
public:
    explicit Library(const char* file) : handle_(dlopen(file, RTLD_NOW | RTLD_LOCAL)) {}

protected:
    struct Found {
        void* address;
        template <class Function>
        operator Function*() const {
            return reinterpret_cast<Function*>(address);
        }
    };
    // Null where the machine lacks the library, or it the function.
    Found find(const char* name) const { return {handle_ ? dlsym(handle_, name) : nullptr}; }

private:
    void* const handle_;
};

// Held while a library works that has a state of its own. The process doesn't fork meanwhile. As it ends the library cleans
// up, and a thread that was still in it would crash.
class LibraryCall {
public:
    LibraryCall();
    LibraryCall(const LibraryCall&) = delete;
    ~LibraryCall();

    // Waits until no thread is in a library. Whoever calls one from now on waits for the process to end.
    static void end_all();
};

}  // namespace torvex
