// Memory that runs out when it is told to, for a process that this library is loaded into first.
#include <atomic>
#include <cstdlib>
#include <new>

namespace {
// How many allocations there are until one fails. None does after it, also among threads that ask at once.
std::atomic<int> left = 0;
}  // namespace

extern "C" void fail_at(int allocation) { left = allocation; }
extern "C" int has_failed() { return left <= 0; }

void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    if (left > 0 && --left == 0) return nullptr;
    return std::malloc(size);
}
void* operator new(std::size_t size) {
    if (void* memory = ::operator new(size, std::nothrow)) return memory;
    throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
