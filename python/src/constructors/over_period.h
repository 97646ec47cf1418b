// The many constructors that take a source and a period, and nothing else.
#pragma once

#include "python/src/constructors/arguments.h"

namespace torvex::python {

template <class Core>
AnySource over_period(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    check_periods({period});
    return over_handles(Core(period), std::move(source));
}

}  // namespace torvex::python
