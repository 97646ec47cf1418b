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

}  // namespace torvex
