// The classes and functions of the module, in the order in which they are registered.
#pragma once

#include <span>

#include "python/src/toolkit/classes.h"

namespace torvex::python {

struct RegisteredClass {
    const ClassRow& (*row)();
    PyTypeObject* (*type)();
};

std::span<const RegisteredClass> registered_classes();
std::span<PyMethodDef> registered_functions();

struct Submodule {
    const char* name;
    const char* doc;
    std::span<const RegisteredClass> classes;
    std::span<PyMethodDef> functions;
};
std::span<const Submodule> registered_submodules();

}  // namespace torvex::python
