#include "base/long_series.h"

#include <algorithm>
#include <cstdint>
#include <sys/mman.h>
#include <unistd.h>

namespace torvex {

void use_large_pages(void* memory, std::size_t bytes) {
    constexpr std::size_t kPage = 4096, kWorthIt = 4 << 20;
    if (bytes < kWorthIt) return;
    const auto first = reinterpret_cast<std::uintptr_t>(memory), start = (first + kPage - 1) / kPage * kPage;
    madvise(reinterpret_cast<void*>(start), first + bytes - start, MADV_HUGEPAGE);
}

bool can_hold(std::initializer_list<std::size_t> factors) {
    static const double memory =
        static_cast<double>(sysconf(_SC_PHYS_PAGES)) * static_cast<double>(sysconf(_SC_PAGESIZE));
    double bytes = 1.0;
    for (const std::size_t factor : factors) bytes *= static_cast<double>(std::max<std::size_t>(factor, 1));
    return bytes <= memory / 2.0;  // others need some, too
}

}  // namespace torvex
