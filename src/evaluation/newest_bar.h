// A real account trades at the prices of now, so the bar that its rules go by has to be the newest. The clock tells, and the
// bar before it.
#pragma once

#include "evaluation/bar_doubts.h"
#include "evaluation/run_doubts.h"

namespace torvex {

Status refuse_old_bars();

struct NewestBar {
    std::int64_t opened, now;                // in milliseconds since 1970
    std::optional<std::int64_t> last_bar{};  // the one before it, where the run goes on

    Status check() const;   // refuses what can't be the newest
    Doubts doubts() const;  // about what is hardly meant
};

// On a spot account nobody means a size above 1: he would buy for all that he has.
Status check_sizes(const BegunRun& run);

}  // namespace torvex
