#include "wallet/marked_sum.h"

#include <algorithm>

namespace torvex {

double sum_sorted(double start, std::vector<std::int64_t>& keys) {
    std::ranges::sort(keys);
    for (const std::int64_t key : keys) start += std::bit_cast<double>(sort_key(key));
    return start;
}

std::vector<std::int64_t>& no_keys() {
    static thread_local std::vector<std::int64_t> keys;
    keys.clear();
    return keys;
}

}  // namespace torvex
