// A frame of several symbols would run as if it were the prices of one, which jump from one to the next.
#pragma once

#include "python/src/feed/tables.h"

namespace torvex::python {

// Refuses rows that have several symbols at one time, and tells how to get those of one. A future of several contracts and a
// share that was renamed have each time once: they are one series.
void expect_one_series(const Table& rows);

}  // namespace torvex::python
