#include "base/process.h"

#include <atomic>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace torvex {
namespace {

TEST(NoFork, LetsNoChildInheritHalfAChange) {
    std::atomic<int> changed = 0;
    std::thread other([&] {
        const NoFork whole;
        ++changed;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        const NoFork within;
        ++changed;
    });
    while (changed == 0) std::this_thread::yield();
    const pid_t child = fork();
    if (child == 0) {
        const NoFork free_in_the_child;
        _exit(changed);
    }
    other.join();
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), 2);
}

}  // namespace
}  // namespace torvex
