// Per-symbol factories: callables of the user that give each symbol a chain of its own. A strategy calls them in the middle
// of a run, when it meets the symbol. What they raise ends the run.
#pragma once

#include <functional>

#include "python/src/strategies/rooting.h"

namespace torvex::python {

using SignalFactory = std::function<Signal(const Symbol& symbol)>;
using SourceFactory = std::function<Source(const Symbol& symbol)>;

// `method` is named where the argument is no callable.
SignalFactory signal_factory(PyObject* callable, std::string_view method);
SourceFactory source_factory(PyObject* callable, std::string_view method);

// The same chain for every symbol.
template <class Chain>
std::function<Chain(const Symbol&)> for_every_symbol(Chain chain) {
    return [chain = std::move(chain)](const Symbol&) { return chain; };
}

}  // namespace torvex::python
