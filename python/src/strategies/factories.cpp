#include "python/src/strategies/factories.h"

#include "python/src/toolkit/lock.h"

namespace torvex::python {
namespace {

Ref callable(PyObject* argument, std::string_view method, std::string_view kind) {
    if (PyCallable_Check(argument)) return Ref::to(argument);
    const Ref type = attribute(reinterpret_cast<PyObject*>(Py_TYPE(argument)), "__name__");
    raise_with_notes(
        PyExc_TypeError,
        fill(
            "{}() takes a per-symbol factory — a callable `sym -> {}` — but got {}. Each symbol needs its own "
            "chain, rooted on that symbol, so the argument has to be a function of the symbol: `.{}(lambda sym: "
            "rsi(close(pick(sym)), 14))`.",
            method, kind, text_of(type.get()), method),
        {kind == "Indicator" ? fill("one number for all is `.{}(lambda sym: value(0.3))`", method)
                             : fill("one answer for all is `.{}(lambda sym: every(1))`", method)});
}

// The chain of the handle that a factory gives for a symbol.
template <class Handle>
auto made(const KeptRef& factory, const Symbol& symbol) {
    const std::string_view kind = std::is_same_v<Handle, AnySignal> ? "signal" : "source";
    const std::string place = fill("{} factory for symbol '{}'", kind, symbol.str());
    const LockHeld lock;
    Ref handle;
    try {
        handle = call(factory.get(), to_python(symbol.str()));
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

template <class Handle, class Chain>
std::function<Chain(const Symbol&)> chains_by(const Ref& factory, Chain constant) {
    if (!factory) return [constant = std::move(constant)](const Symbol&) { return constant; };
    return [kept = KeptRef(factory)](const Symbol& symbol) { return made<Handle>(kept, symbol); };
}

}  // namespace

Ref signal_factory(PyObject* argument, std::string_view method) { return callable(argument, method, "Signal"); }
Ref source_factory(PyObject* argument, std::string_view method) {
    return callable(argument, method, "Indicator");
}

std::function<Signal(const Symbol&)> signals_by(const Ref& factory) {
    return chains_by<AnySignal>(factory, constant_signal(false));
}
std::function<Source(const Symbol&)> sources_by(const Ref& factory, double constant) {
    return chains_by<AnySource>(factory, constant_source(constant));
}

}  // namespace torvex::python
