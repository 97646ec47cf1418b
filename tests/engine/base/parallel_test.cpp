#include "base/parallel.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "base/error.h"

namespace torvex {
namespace {

std::atomic<bool> stop = false;

std::size_t sum_of_nested_loops() {
    std::atomic<std::size_t> sum = 0;
    parallel_for(20, stop,
                 [&](std::size_t i) { parallel_for(50, stop, [&](std::size_t j) { sum += i * 50 + j; }); });
    return sum;
}

TEST(ParallelFor, MeetsEachIndexOnceAndNests) {
    EXPECT_EQ(sum_of_nested_loops(), 999 * 1000 / 2);
    parallel_for(0, stop, [](std::size_t) { FAIL(); });
}

TEST(ParallelFor, ThrowsTheFirstExceptionOnAndEndsEarly) {
    std::atomic<int> calls = 0;
    const auto run = [&] {
        parallel_for(1'000'000, stop, [&](std::size_t i) {
            ++calls;
            if (i == 3) throw Stopped("no price");
            std::this_thread::sleep_for(std::chrono::microseconds(10));
        });
    };
    EXPECT_THROW(run(), Stopped);
    EXPECT_LT(calls, 10'000);
}

TEST(ParallelFor, EndsWhenItIsToldTo) {
    std::atomic<bool> stop_now = false;
    std::atomic<int> calls = 0;
    const auto run = [&] { parallel_for(1'000'000, stop_now, [&](std::size_t) { stop_now = ++calls > 100; }); };
    EXPECT_THROW(run(), Stopped);
    EXPECT_LT(calls, 10'000);
}

// The child has none of its parent's threads, not even those of a loop that runs while it is forked.
TEST(ParallelFor, WorksInForkedChildren) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "a child that is forked while threads start waits for locks of the address sanitizer";
#endif
    std::atomic<int> status = -1;
    parallel_for(std::thread::hardware_concurrency(), stop, [&](std::size_t i) {
        if (i != 0) return std::this_thread::sleep_for(std::chrono::milliseconds(50));
        const pid_t child = fork();
        if (child == 0) _exit(sum_of_nested_loops() == 999 * 1000 / 2 ? 0 : 1);
        int found;
        waitpid(child, &found, 0);
        status = found;
    });
    EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace torvex
