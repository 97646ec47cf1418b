// What a chain waits for until its start no longer shows. What reads one series settles with the bars of that series.
// What reads several begins to settle once each of them has, and goes by the bars that carry all it reads.
#pragma once

#include <vector>

#include "runtime/readiness.h"
#include "snapshot/series.h"

namespace torvex {

struct Wait {
    SeriesSet series;   // those that a bar must carry to count; none: every bar does
    Readiness need;     // in such bars
    std::size_t first;  // it begins when the waits from here on to itself are over
};
using Waits = std::vector<Wait>;

}  // namespace torvex
