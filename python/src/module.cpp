// The module: everything that Python sees of torvex, registered in one order.
#include "base/library.h"
#include "base/version.h"
#include "indicators/ops/tolerance.h"
#include "python/src/registry.h"
#include "python/src/wallet/account_classes.h"

namespace torvex::python {
namespace {

// Adds a value under its name, and the name to __all__.
void add(PyObject* module, const char* name, const Ref& value) {
    PyObject* names = PyDict_GetItemString(PyModule_GetDict(module), "__all__");
    if (!names) {
        checked(PyModule_AddObjectRef(module, "__all__", Ref::owned(PyList_New(0)).get()));
        names = PyDict_GetItemString(PyModule_GetDict(module), "__all__");
    }
    checked(PyList_Append(names, to_python(name).get()));
    checked(PyModule_AddObjectRef(module, name, value.get()));
}

struct ConstantRow {
    const char* name;
    double value;
};
constexpr ConstantRow kConstants[] = {
    {"DEFAULT_TOLERANCE_ABS", Tolerance().abs},
    {"DEFAULT_TOLERANCE_REL", Tolerance().rel},
    {"MATERIALLY_FITTED", kMateriallyFitted},
};

constexpr std::pair<const char*, ErrorClass> kErrors[] = {{"TorvexError", ErrorClass::TorvexError},
                                                          {"SpecError", ErrorClass::SpecError},
                                                          {"WalletError", ErrorClass::WalletError},
                                                          {"FetchError", ErrorClass::FetchError}};

void add_classes(PyObject* module, std::span<const RegisteredClass> classes) {
    for (const RegisteredClass& entry : classes) {
        add(module, entry.row().name, Ref::to(reinterpret_cast<PyObject*>(entry.type())));
    }
}
void add_functions(PyObject* module, std::span<PyMethodDef> functions) {
    const Ref module_name = attribute(module, "__name__");
    for (PyMethodDef& function : functions) {
        add(module, function.ml_name, Ref::owned(PyCFunction_NewEx(&function, module, module_name.get())));
    }
}

// The interpreter's table of modules is what lets `import torvex.metrics` find a module that has no file.
void add_submodule(PyObject* module, const Submodule& submodule) {
    const std::string name = fill("torvex.{}", submodule.name);
    const Ref object = Ref::owned(PyModule_New(name.c_str()));
    checked(PyModule_SetDocString(object.get(), submodule.doc));
    add_classes(object.get(), submodule.classes);
    add_functions(object.get(), submodule.functions);
    add(module, submodule.name, object);
    checked(
        PyObject_SetItem(attribute(import("sys").get(), "modules").get(), to_python(name).get(), object.get()));
}

int execute(PyObject* module) {
    // Classes and cached objects are made once a process, and would outlive a subinterpreter that made them.
    if (PyInterpreterState_GetID(PyInterpreterState_Get()) != 0) {
        raise(PyExc_ImportError, "torvex cannot be imported in a subinterpreter");
    }
    add_classes(module, registered_classes());
    add(module, "Wallet", wallet_protocol());
    add(module, "__version__", to_python(kVersion));
    for (const auto& [name, which] : kErrors) add(module, name, Ref::to(error_class(which)));
    for (const auto& [name, value] : kConstants) add(module, name, to_python(value));
    add_functions(module, registered_functions());
    for (const Submodule& submodule : registered_submodules()) add_submodule(module, submodule);
    Py_AtExit(LibraryCall::end_all);
    return 0;
}

PyModuleDef_Slot slots[] = {{Py_mod_exec, reinterpret_cast<void*>(&Boundary<execute>::call)}, {0, nullptr}};
PyModuleDef definition = {PyModuleDef_HEAD_INIT, "torvex", "", 0, nullptr, slots, nullptr, nullptr, nullptr};

}  // namespace
}  // namespace torvex::python

PyMODINIT_FUNC PyInit_torvex() { return PyModuleDef_Init(&torvex::python::definition); }
