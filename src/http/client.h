// Keeps the connections that one call has opened for later ones. Copies share them, and any thread may use
// them.
#pragma once

#include <chrono>
#include <memory>

namespace torvex::http {

struct Settings {
    // From looking up the name to the end of TLS's greetings.
    std::chrono::seconds connecting{10};
    // While an answer is due. The whole may take as long as it needs.
    std::chrono::seconds silence{30};
    bool only_http_1 = false;
};

class Client {
public:
    explicit Client(const Settings& settings = {});

    const Settings& settings() const;

private:
    friend class Transfers;

    // libcurl's connections belong to a handle that one thread uses at a time, so each call borrows one of its
    // own. Null where there is no libcurl.
    void* borrow() const;
    void give_back(void* connections) const;

    struct Pool;
    std::shared_ptr<Pool> pool_;
};

}  // namespace torvex::http
