// For work that must not need much of the stack, however deep it goes.
#pragma once

#include <functional>
#include <gtest/gtest.h>
#include <pthread.h>

namespace torvex {

// Runs the work on a thread whose stack is smaller than any system gives to a thread that Python starts. The
// sanitizers and builds without optimisation take several times the room.
inline void on_a_small_stack(std::function<void()> work) {
#ifdef __OPTIMIZE__
    constexpr std::size_t plain_size = 1 << 20;
#else
    constexpr std::size_t plain_size = 8 << 20;
#endif
#ifdef __SANITIZE_ADDRESS__
    constexpr std::size_t size = 16 * plain_size;
#else
    constexpr std::size_t size = plain_size;
#endif
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    ASSERT_EQ(pthread_attr_setstacksize(&attributes, size), 0);
    const auto run = [](void* given) -> void* {
        return (*static_cast<std::function<void()>*>(given))(), nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

}  // namespace torvex
