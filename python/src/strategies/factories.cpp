#include "python/src/strategies/factories.h"

#include "python/src/toolkit/lock.h"

namespace torvex::python {
namespace {

template <class Handle>
constexpr bool is_signal = std::is_same_v<Handle, AnySignal>;

void require_callable(PyObject* argument, std::string_view method, std::string_view kind) {
    if (PyCallable_Check(argument)) return;
    const Ref type = attribute(reinterpret_cast<PyObject*>(Py_TYPE(argument)), "__name__");
    raise(
        PyExc_TypeError,
        fill(
            "{}() takes a per-symbol factory — a callable `sym -> {}` — but got {}. Each symbol needs its own "
            "chain, rooted on that symbol, so the argument has to be a function of the symbol: `.{}(lambda sym: "
            "rsi(close(pick(sym)), 14))`.",
            method, kind, text_of(type.get()), method));
}

// The chain of the handle that a callable gives for a symbol.
template <class Handle>
auto made(const KeptRef& callable, const Symbol& symbol) {
    const std::string_view kind = is_signal<Handle> ? "signal" : "source";
    const std::string place = fill("{} factory for symbol '{}'", kind, symbol.str());
    const LockHeld lock;
    Ref handle;
    try {
        handle = call(callable.get(), to_python(symbol.str()));
    } catch (const PythonError&) {
        stop_run(fill("{} factory raised for symbol '{}'", kind, symbol.str()));
    }
    if (!is_instance<Handle>(handle.get())) {
        throw Stopped(fill("{} must return a torvex.{}", place, class_row<Handle>().name));
    }
    try {
        return rooted(*Shared<Handle>(handle.get()), symbol);
    } catch (const PythonError&) {
        stop_run(place);
    }
}

template <class Handle>
auto factory(PyObject* callable, std::string_view method) {
    require_callable(callable, method, class_row<Handle>().name);
    return [kept = KeptRef(Ref::to(callable))](const Symbol& symbol) { return made<Handle>(kept, symbol); };
}

}  // namespace

SignalFactory signal_factory(PyObject* callable, std::string_view method) {
    return factory<AnySignal>(callable, method);
}
SourceFactory source_factory(PyObject* callable, std::string_view method) {
    return factory<AnySource>(callable, method);
}

}  // namespace torvex::python
