// Bounds the logs that accounts keep.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

namespace torvex {

// Drops the oldest entries once the log has grown to twice what is to be kept, so that an append costs one move
// on average. Gives the number dropped; without a retention nothing is.
template <class Entry>
std::size_t trim_front(std::vector<Entry>& log, std::optional<std::size_t> retention) {
    if (!retention || log.size() / 2 < *retention) return 0;
    const std::size_t dropped = log.size() - *retention;
    log.erase(log.begin(), log.begin() + static_cast<std::ptrdiff_t>(dropped));
    return dropped;
}

}  // namespace torvex
