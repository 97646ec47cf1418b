#include "base/process.h"

#include <chrono>
#include <pthread.h>
#include <thread>

namespace torvex {
namespace {

// Changes share it, and a fork has it alone. This kind lets a thread share it again while a fork waits.
pthread_rwlock_t changes = PTHREAD_RWLOCK_INITIALIZER;

[[maybe_unused]] const int watched =
    pthread_atfork([] { pthread_rwlock_wrlock(&changes); }, [] { pthread_rwlock_unlock(&changes); },
                   [] { changes = PTHREAD_RWLOCK_INITIALIZER; });

}  // namespace

void NoFork::begin() { pthread_rwlock_rdlock(&changes); }
void NoFork::end() { pthread_rwlock_unlock(&changes); }

void wait_for_the_end() {
    for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
}

}  // namespace torvex
