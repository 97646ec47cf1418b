// The module: everything that Python sees of torvex, registered in one order.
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

int execute(PyObject* module) {
    // Classes and cached objects are made once a process, and would outlive a subinterpreter that made them.
    if (PyInterpreterState_GetID(PyInterpreterState_Get()) != 0) {
        raise(PyExc_ImportError, "torvex cannot be imported in a subinterpreter");
    }
    for (const RegisteredClass& entry : registered_classes()) {
        add(module, entry.row().name, Ref::to(reinterpret_cast<PyObject*>(entry.type())));
    }
    add(module, "Wallet", wallet_protocol());
    add(module, "__version__", to_python(kVersion));
    for (const auto& [name, which] : kErrors) add(module, name, Ref::to(error_class(which)));
    for (const auto& [name, value] : kConstants) add(module, name, to_python(value));

    const Ref module_name = attribute(module, "__name__");
    for (PyMethodDef& function : registered_functions()) {
        add(module, function.ml_name, Ref::owned(PyCFunction_NewEx(&function, module, module_name.get())));
    }
    return 0;
}

PyModuleDef_Slot slots[] = {{Py_mod_exec, reinterpret_cast<void*>(&Boundary<execute>::call)}, {0, nullptr}};
PyModuleDef definition = {PyModuleDef_HEAD_INIT, "torvex", "", 0, nullptr, slots, nullptr, nullptr, nullptr};

}  // namespace
}  // namespace torvex::python

PyMODINIT_FUNC PyInit_torvex() { return PyModuleDef_Init(&torvex::python::definition); }
