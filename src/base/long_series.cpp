#include "base/long_series.h"

#include <cstdint>
#include <sys/mman.h>

namespace torvex {

void use_large_pages(void* memory, std::size_t bytes) {
    constexpr std::size_t kPage = 4096, kWorthIt = 4 << 20;
    if (bytes < kWorthIt) return;
    const auto first = reinterpret_cast<std::uintptr_t>(memory), start = (first + kPage - 1) / kPage * kPage;
    madvise(reinterpret_cast<void*>(start), first + bytes - start, MADV_HUGEPAGE);
}

}  // namespace torvex
