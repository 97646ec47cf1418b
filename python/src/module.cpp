// The module: everything that Python sees of torvex, registered in one order.
#include "base/library.h"
#include "base/version.h"
#include "indicators/ops/tolerance.h"
#include "python/src/absent_names.h"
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

// What `help(torvex)` opens with.
constexpr char kDoc[] =
    "Write a trading rule in a few lines, and see what it would have earned.\n"
    "\n"
    "    average = sma(close(), 40)\n"
    "    trend = Strategy(\"GOLD\").long_on(close() > average, close() < average)\n"
    "    report = trend.run(PaperWallet(10_000.0), bars)  # a frame with a column `close`\n"
    "    evaluate_report(report)[\"risk_adjusted\"][\"sharpe\"]\n"
    "\n"
    "These are the names that you will use most. `help(torvex.sma)` tells about one of them.\n"
    "\n"
    "- Bars: `Candle`, `Atom` for one with a time and more columns, `Snapshot` for those of several symbols.\n"
    "- Indicators: `close`, `sma`, `ema`, `rsi`, `atr`, `macd`, `bollinger`, and `pick` to read one of several\n"
    "  symbols. They combine as `Indicator` and `Signal` tell.\n"
    "- The calendar: `hour`, `day_of_week`, `monthly`, `every`.\n"
    "- Strategies: `Strategy` for one symbol, `PairsStrategy`, `MultiAssetStrategy` and `BasketStrategy` for more,\n"
    "  `Portfolio` for several strategies on one account.\n"
    "- Documents, which are strategies written as text: `load_spec`, `check_spec`, `spec_tags`.\n"
    "- Accounts: `PaperWallet`, `Size`, `TradingCostsConfig`. A run on one leaves a `RunReport`.\n"
    "- Searches for good values: `optimize`, which gives a `Sweep` or a `WalkForwardResult`.\n"
    "- Metrics: `evaluate_report`, `MonteCarloConfig`, and the modules `metrics` and `montecarlo`.\n"
    "- Data: `fetch` and `tickers`, and a client for each provider, such as `Binance`.\n"
    "- Real accounts: `OkxWallet`, `KrakenWallet`, `CoinbaseWallet`.\n"
    "\n"
    "Begin with `Indicator` for a study of prices, with `Strategy` for a rule of your own, and with `load_spec` for one\n"
    "that has stops, that you want to try with many values, or that is to trade day by day.\n"
    "\n"
    "Two values count as equal where they differ by no more than `DEFAULT_TOLERANCE_ABS`, or by that share of the larger\n"
    "one that `DEFAULT_TOLERANCE_REL` is. An order counts as cut where less than `MATERIALLY_FITTED` of it was filled.";

// What dir() lists, and `help()` by it: the names that users need. __all__ has those that pickle calls as well.
PyObject* public_names(PyObject* module, PyObject*) {
    std::vector<Ref> names = items_of(attribute(module, "__all__").get());
    std::erase_if(names, [](const Ref& name) { return text_of(name.get()).starts_with('_'); });
    return to_python(names).release();
}
PyMethodDef module_methods[] = {
    {"__dir__", &Boundary<public_names>::call, METH_NOARGS, "The names that users need."},
    {"__getattr__", &Boundary<refuse_absent_name>::call, METH_O, "Refuses a name that the module lacks."},
    {}};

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
    checked(PyModule_AddFunctions(object.get(), module_methods));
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
PyModuleDef definition = {
    PyModuleDef_HEAD_INIT, "torvex", kDoc, 0, module_methods, slots, nullptr, nullptr, nullptr};

}  // namespace
}  // namespace torvex::python

PyMODINIT_FUNC PyInit_torvex() { return PyModuleDef_Init(&torvex::python::definition); }
