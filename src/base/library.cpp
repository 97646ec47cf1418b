#include "base/library.h"

#include <atomic>
#include <chrono>
#include <thread>

#include "base/process.h"

namespace torvex {
namespace {

using namespace std::chrono_literals;

std::atomic<int> under_way = 0;
std::atomic<bool> is_over = false;

}  // namespace

LibraryCall::LibraryCall() {
    NoFork::begin();
    ++under_way;
    if (!is_over) return;
    --under_way;
    NoFork::end();
    wait_for_the_end();
}
LibraryCall::~LibraryCall() {
    --under_way;
    NoFork::end();
}

void LibraryCall::end_all() {
    is_over = true;
    // A library may take long, and a program that has done its work need not wait for that.
    for (auto waited = 0ms; under_way > 0 && waited < 1s; waited += 1ms) std::this_thread::sleep_for(1ms);
}

}  // namespace torvex
