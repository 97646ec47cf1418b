// What a rolling highest or lowest is compared with: the positions that can still hold the extreme of a window,
// in a ring that is never full.
#pragma once

#include <bit>
#include <cstddef>
#include <vector>

namespace torvex::bench {

struct Candidates {
    std::size_t length;
    std::vector<std::size_t> ring = std::vector<std::size_t>(std::bit_ceil(length + 1));
    std::size_t first = 0, end = 0;

    // The position of the extreme once position i is in, which holds more than those that it has beaten.
    std::size_t push(std::size_t i, auto beaten) {
        const std::size_t mask = ring.size() - 1;
        if (first != end && ring[first & mask] + length <= i) ++first;
        while (first != end && beaten(ring[(end - 1) & mask])) --end;
        ring[end++ & mask] = i;
        return ring[first & mask];
    }
};

}  // namespace torvex::bench
