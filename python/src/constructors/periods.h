// Window lengths as the constructors take them.
#pragma once

#include "toolkit/classes.h"

namespace torvex::python {

inline void check_periods(std::initializer_list<std::uint64_t> periods) {
    for (const std::uint64_t period : periods) {
        if (period == 0) raise(PyExc_ValueError, "period must be greater than 0");
    }
}

}  // namespace torvex::python
