// Two processes at one time. Each has a thread, but only one of them goes on at any moment: the one that has less to wait for.
#pragma once

#include <condition_variable>
#include <thread>

#include "accounts.h"

namespace torvex {

class SideBySide {
public:
    explicit SideBySide(Marketplace& market) : market_(market) {}

    LiveWallet open() { return LiveWallet(market_.venue.connect(outside())); }

    void run(const std::function<void()>& one, const std::function<void()>& other) {
        wakes_ = {market_.exchange.now, market_.exchange.now};
        std::jthread second([&] {
            await(1);
            other();
            end(1);
        });
        active_ = 0;
        one();
        end(0);
        active_ = 0;
    }

    void sleep(std::int64_t milliseconds) { wait_until(market_.exchange.now + milliseconds); }

private:
    static constexpr std::int64_t kNever = std::numeric_limits<std::int64_t>::max();

    Outside outside() {
        Outside outside = market_.network.outside();
        return {.send =
                    [this, outside](http::Request request, const auto& is_given_up) {
                        wait_until(market_.exchange.now);
                        return outside.send(std::move(request), is_given_up);
                    },
                .wait =
                    [this, outside](std::chrono::milliseconds pause, const auto& is_given_up) {
                        const std::int64_t end = market_.exchange.now + pause.count();
                        wait_until(end);
                        const std::int64_t left = end - market_.exchange.now;
                        if (left > 0) outside.wait(std::chrono::milliseconds(left), is_given_up);
                    },
                .now = outside.now,
                .random = outside.random};
    }

    // The other goes on until he has to wait for longer.
    void wait_until(std::int64_t time) {
        const int me = active_;
        wakes_[me] = time;
        if (wakes_[1 - me] > time) return;
        pass_to(1 - me);
        await(me);
    }
    void pass_to(int process) {
        const std::lock_guard lock(mutex_);
        active_ = process;
        changed_.notify_all();
    }
    void await(int process) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return active_ == process; });
    }
    void end(int process) {
        wakes_[process] = kNever;
        if (wakes_[1 - process] == kNever && process == 0) return;
        pass_to(1 - process);
        if (process == 0) await(0);
    }

    Marketplace& market_;
    std::array<std::int64_t, 2> wakes_{kNever, kNever};
    std::atomic<int> active_ = 0;
    std::mutex mutex_;
    std::condition_variable changed_;
};

}  // namespace torvex
