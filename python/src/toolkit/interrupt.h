// How Ctrl-C stops a run that has released the interpreter lock. The interpreter cannot deliver the signal by
// itself, so the run looks for it now and then, stops early, and raises in place of its result what the
// signal's handler has raised. Handlers run on the interpreter's main thread only: runs that were started on
// others are not interrupted.
//
//     SweepInterrupt interrupt;
//     InterruptibleBars watched(bars, interrupt);
//     RunReport report = [&] {
//         const LockReleased released;
//         return drive(strategy, watched, wallet);
//     }();
//     interrupt.raise_if_interrupted();
#pragma once

#include <atomic>
#include <chrono>
#include <future>

#include "backtest/drive.h"
#include "python/src/toolkit/errors.h"
#include "python/src/toolkit/lock.h"

namespace torvex::python {

// What a signal has raised during one run. Create, ask and destroy it with the interpreter lock held; the lock
// also guards the exception.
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

// For a call whose result must reach its caller: Python would raise before that is stored. Runs the handlers of pending
// signals at the end of the call, and keeps what they raise for raise_postponed() on the same thread.
void postpone_signals();
void raise_postponed();

// Whether Ctrl-C was pressed during the call that is on. Its handler runs once that has ended, or at the second of these.
bool is_interrupted();
void raise_signals();

// Runs `work` on a thread of its own with the interpreter lock released, and returns what it returns or throws.
// An interruption is raised in place of either. Where the system gives no more threads, this one does the work, and
// nothing interrupts it.
template <class Work>
auto run_watched(SweepInterrupt& interrupt, Work work) {
    std::future<decltype(work())> running;
    {
        const LockReleased released;
        running = std::async(std::launch::async | std::launch::deferred, std::move(work));
        do {
            interrupt.poll();
        } while (running.wait_for(std::chrono::milliseconds(20)) == std::future_status::timeout);
        running.wait();
    }
    interrupt.raise_if_interrupted();
    return running.get();
}

// The bars of a run, which end early before a bar at which a signal's handler raises.
class InterruptibleBars final : public BarSource {
public:
    InterruptibleBars(BarSource& bars, SweepInterrupt& interrupt) : bars_(bars), interrupt_(interrupt) {}

    BarsAhead next() override {
        const BarsAhead bars = bars_.next();
        return !bars.empty() && is_due() && interrupt_.look() ? BarsAhead() : bars;
    }
    std::size_t size() const override { return bars_.size(); }

private:
    // Before the first bar, and then every 4096 bars or, where bars are slow, every so often. To take the
    // interpreter lock costs more than many a bar, and even the clock is only read now and then.
    bool is_due();

    BarSource& bars_;
    SweepInterrupt& interrupt_;
    std::uint64_t position_ = 0;
    std::chrono::steady_clock::time_point next_look_{};
};

}  // namespace torvex::python
