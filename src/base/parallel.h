// The one parallel loop: windows of a run, resampled paths and grids of runs all go through it.
#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <limits>

namespace torvex {

// Calls work(i) once for each i below the count, on this thread and on as many more as the machine has cores to
// spare. Which thread takes which i is open, so results belong at their index.
//
// Loops may nest: all of them together use each core once. The first exception ends the loop and is thrown on,
// and so does `stop`, which throws Stopped: no caller goes on with half the results.
//
// `most_threads` counts this one, too.
inline constexpr std::size_t kAllThreads = std::numeric_limits<std::size_t>::max();
void parallel_for(std::size_t count, const std::atomic<bool>& stop,
                  const std::function<void(std::size_t)>& work, std::size_t most_threads = kAllThreads);

}  // namespace torvex
