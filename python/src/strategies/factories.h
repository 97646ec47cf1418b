// Per-symbol factories: functions of the user that give each symbol a chain of its own. A strategy calls them
// in the middle of a run, when it meets the symbol. What they raise ends the run.
#pragma once

#include <functional>

#include "python/src/strategies/rooting.h"

namespace torvex::python {

// The argument itself, or an error that names the method where it cannot be called. None is refused, too.
Ref signal_factory(PyObject* argument, std::string_view method);
Ref source_factory(PyObject* argument, std::string_view method);

// What a strategy calls for each symbol. Without a function of the user all symbols have the constant.
std::function<Signal(const Symbol&)> signals_by(const Ref& factory);  // false
std::function<Source(const Symbol&)> sources_by(const Ref& factory, double constant);

}  // namespace torvex::python
