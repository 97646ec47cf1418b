// The many constructors that take a source and a period, and nothing else.
#pragma once

#include "indicators/makers.h"
#include "python/src/constructors/arguments.h"

namespace torvex::python {

template <make::OfPeriod maker>
AnySource over_period(Arguments& arguments) {
    auto source = arguments.take<AnySource>();
    const auto period = arguments.take<std::uint64_t>();
    check_periods({period});
    return over(maker(period), std::move(source));
}

}  // namespace torvex::python
