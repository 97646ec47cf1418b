#include "http/client.h"

#include <mutex>
#include <pthread.h>
#include <vector>

#include "base/process.h"
#include "http/libcurl.h"

namespace torvex::http {
namespace {

// A forked process must not touch the connections that it inherits, for they are its parent's. It leaves behind
// what is in the pools, and starts with empty ones.
int forks = 0;  // between this process and the first
[[maybe_unused]] const int watched = pthread_atfork(nullptr, nullptr, [] { ++forks; });

// Held by who uses a pool, whichever.
class PoolLock {
    NoFork whole_;
    std::lock_guard<std::mutex> lock_{pools};

    static inline std::mutex pools;
};

// CURLMOPT_QUICK_EXIT, which headers before 8.20 don't name.
constexpr auto kQuickExit = static_cast<CURLMoption>(21);

void* open_connections(const Libcurl& curl) {
    void* connections = curl.multi_init();
    // From 8.20 on the threads that look up names belong to the connections, and closing these would wait for them.
    // Older libraries refuse this, and a transfer says it to them.
    curl.multi_setopt(connections, kQuickExit, 1L);
    return connections;
}

}  // namespace

struct Client::Pool {
    Settings settings;
    std::vector<void*> idle = {};
    int idle_since = 0;  // the forks until what is idle was put there

    std::vector<void*>& own() {
        if (idle_since != forks) idle.clear();
        idle_since = forks;
        return idle;
    }
    ~Pool() {
        const PoolLock lock;
        for (void* connections : own()) Libcurl::get()->multi_cleanup(connections);
    }
};

Client::Client(const Settings& settings) : pool_(std::make_shared<Pool>(settings)) {}

const Settings& Client::settings() const { return pool_->settings; }

void* Client::borrow() const {
    const Libcurl* curl = Libcurl::get();
    const PoolLock lock;
    std::vector<void*>& idle = pool_->own();
    if (idle.empty()) return curl ? open_connections(*curl) : nullptr;
    void* connections = idle.back();
    idle.pop_back();
    return connections;
}

void Client::give_back(void* connections) const {
    const PoolLock lock;
    pool_->own().push_back(connections);
}

}  // namespace torvex::http
