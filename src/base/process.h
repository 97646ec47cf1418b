// How threads bear that their process forks or ends.
#pragma once

namespace torvex {

// Held while a thread changes what the whole process shares: fork() waits. The child would inherit it half changed, and
// without the thread that was to complete it. Whoever holds one must not wait for the interpreter's lock, with which Python
// forks; he may take another.
class NoFork {
public:
    NoFork() { begin(); }
    NoFork(const NoFork&) = delete;
    ~NoFork() { end(); }

    // For changes that are no scope.
    static void begin();
    static void end();
};

// For a thread that can't go on because its process is ending.
[[noreturn]] void wait_for_the_end();

}  // namespace torvex
