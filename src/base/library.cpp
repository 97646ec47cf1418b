#include "base/library.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace torvex {
namespace {

using namespace std::chrono_literals;

std::atomic<int> under_way = 0;
std::atomic<bool> is_over = false;

}  // namespace

LibraryCall::LibraryCall() {
    ++under_way;
    if (!is_over) return;
    --under_way;
    for (;;) std::this_thread::sleep_for(1h);
}
LibraryCall::~LibraryCall() { --under_way; }

void LibraryCall::end_all() {
    is_over = true;
    // A process that was forked waits in vain for threads that it doesn't have.
    for (auto waited = 0ms; under_way > 0 && waited < 1s; waited += 1ms) std::this_thread::sleep_for(1ms);
}

}  // namespace torvex
