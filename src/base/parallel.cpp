#include "base/parallel.h"

#include <algorithm>
#include <mutex>
#include <pthread.h>
#include <thread>
#include <vector>

#include "base/error.h"

namespace torvex {
namespace {

// The cores that no loop uses. Threads live as long as their loop and not in a pool, which a forked child would
// wait for in vain; the child only has to count its cores anew.
class SpareCores {
public:
    SpareCores() {
        count_all();
        pthread_atfork(nullptr, nullptr, [] { spare.count_all(); });
    }
    bool take() {
        for (int left = count_; left > 0;) {
            if (count_.compare_exchange_weak(left, left - 1)) return true;
        }
        return false;
    }
    void give_back() { ++count_; }

    static SpareCores spare;

private:
    void count_all() { count_ = static_cast<int>(std::thread::hardware_concurrency()) - 1; }

    std::atomic<int> count_;
};
SpareCores SpareCores::spare;

class Loop {
public:
    Loop(std::size_t count, const std::atomic<bool>& stop, const std::function<void(std::size_t)>& work,
         std::size_t most_threads)
        : count_(count), stop_(stop), work_(work), most_helpers_(std::max<std::size_t>(most_threads, 1) - 1) {}

    void run() {
        std::vector<std::jthread> helpers;
        take_indices([&] {
            // Cores that other loops give back meanwhile join in. Helpers may take the last index while others are
            // still being made.
            while (next_ < count_ && helpers.size() < most_helpers_ && SpareCores::spare.take() &&
                   add_helper(helpers)) {
            }
        });
        helpers.clear();  // waits for them
        if (failure_) std::rethrow_exception(failure_);
    }

private:
    // Works on one index after the other until none is left.
    void take_indices(auto before_each) noexcept {
        try {
            for (std::size_t i; (i = next_++) < count_;) {
                if (stop_) throw Stopped("interrupted");
                before_each();
                work_(i);
            }
        } catch (...) {
            const std::lock_guard lock(mutex_);
            if (!failure_) failure_ = std::current_exception();
            next_ = count_;
        }
    }
    // Where the system gives no more threads, the loop goes on with those that it has.
    bool add_helper(std::vector<std::jthread>& helpers) {
        try {
            helpers.emplace_back([this] {
                take_indices([] {});
                SpareCores::spare.give_back();
            });
            return true;
        } catch (const std::exception&) {
            SpareCores::spare.give_back();
            return false;
        }
    }

    const std::size_t count_;
    const std::atomic<bool>& stop_;
    const std::function<void(std::size_t)>& work_;
    const std::size_t most_helpers_;
    std::atomic<std::size_t> next_ = 0;
    std::mutex mutex_;
    std::exception_ptr failure_;
};

}  // namespace

void parallel_for(std::size_t count, const std::atomic<bool>& stop,
                  const std::function<void(std::size_t)>& work, std::size_t most_threads) {
    Loop(count, stop, work, most_threads).run();
}

}  // namespace torvex
