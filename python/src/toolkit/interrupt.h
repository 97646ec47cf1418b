// How Ctrl-C stops a run that has released the interpreter lock. The interpreter cannot deliver the signal by itself,
// so the run looks for it now and then, stops early, and raises in place of its result what the signal's handler has
// raised. Handlers run on the interpreter's main thread only: runs that were started on others are not interrupted.
//
//     SweepInterrupt interrupt;
//     RunReport report = [&] {
//         const LockReleased released;
//         return drive(strategy, interruptible(snapshots, interrupt), wallet);
//     }();
//     interrupt.raise_if_interrupted();
#pragma once

#include <atomic>
#include <future>
#include <ranges>
#include <span>

#include "python/src/toolkit/errors.h"
#include "python/src/toolkit/lock.h"
#include "snapshot/snapshot.h"

namespace torvex::python {

// What a signal has raised during one run. Create, ask and destroy it with the interpreter lock held; the lock also
// guards the exception.
class SweepInterrupt {
public:
    // Runs the handlers of pending signals, and tells whether one raised. The newest exception is kept.
    bool look();

    // The same for work on other threads, which reads from the flag that it should end.
    void poll() {
        if (look()) stop_ = true;
    }
    const std::atomic<bool>& stop() const { return stop_; }

    // Raises what was kept, once.
    void raise_if_interrupted();

private:
    Ref exception_;
    std::atomic<bool> stop_ = false;
};

// Runs `work` on a thread of its own with the interpreter lock released, and returns what it returns or throws. An
// interruption is raised in place of either.
template <class Work>
auto run_watched(SweepInterrupt& interrupt, Work work) {
    std::future<decltype(work())> running;
    {
        const LockReleased released;
        running = std::async(std::launch::async, std::move(work));
        do {
            interrupt.poll();
        } while (running.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready);
    }
    interrupt.raise_if_interrupted();
    return running.get();
}

// Goes through the snapshots of a run, and ends early before a bar at which a signal's handler raises.
class InterruptibleBars {
public:
    struct Bar {
        std::size_t position;
        const Snapshot& snapshot;
    };
    using difference_type = std::ptrdiff_t;

    InterruptibleBars(std::span<const Snapshot> snapshots, SweepInterrupt& interrupt)
        : snapshots_(snapshots), interrupt_(&interrupt) {
        look();
    }
    Bar operator*() const { return {position_, snapshots_[position_]}; }
    InterruptibleBars& operator++() {
        ++position_;
        look();
        return *this;
    }
    void operator++(int) { ++*this; }
    bool operator==(std::default_sentinel_t) const { return position_ == snapshots_.size(); }

private:
    // Taking the interpreter lock costs more than many a bar.
    static constexpr std::size_t kBarsBetweenLooks = 4096;

    void look() {
        const bool due = position_ % kBarsBetweenLooks == 0 && position_ < snapshots_.size();
        if (due && interrupt_->look()) position_ = snapshots_.size();
    }

    std::span<const Snapshot> snapshots_;
    SweepInterrupt* interrupt_;
    std::size_t position_ = 0;
};

// for (const auto& [position, snapshot] : interruptible(snapshots, interrupt))
inline auto interruptible(std::span<const Snapshot> snapshots, SweepInterrupt& interrupt) {
    return std::ranges::subrange(InterruptibleBars(snapshots, interrupt), std::default_sentinel);
}

}  // namespace torvex::python
