// The requests of one call: any number at a time, on the calling thread alone.
//
//     Transfers transfers(client, should_stop);
//     for (std::size_t i = 0; i < feeds.size(); ++i) transfers.start(i, feeds[i].request());
//     while (auto ended = transfers.next()) feeds[ended->id].take(ended->answer);
//
// An answer is a refusal, "network error: ...", where no response came. What is still under way when the object
// goes is cancelled.
#pragma once

#include <functional>
#include <list>

#include "base/error.h"
#include "http/client.h"
#include "http/message.h"

namespace torvex::http {

using Pause = std::chrono::milliseconds;

class Transfers {
public:
    struct Ended {
        std::size_t id;
        Result<Response> answer;
    };

    // `should_stop` is asked every 100 ms. Once it says yes, every answer is a refusal.
    explicit Transfers(Client client, std::function<bool()> should_stop = {});
    Transfers(const Transfers&) = delete;
    ~Transfers();

    // Sends a request after a pause. The id is the caller's own.
    void start(std::size_t id, Request request, Pause pause = {});

    // Waits for whichever ends next; nothing once all have ended.
    std::optional<Ended> next();

    // The answer to a request alone.
    Result<Response> get(Request request, Pause pause = {});

    // For long work between requests.
    bool should_stop();

private:
    using Clock = std::chrono::steady_clock;
    struct Entry;
    using Entries = std::list<Entry>;

    std::optional<Ended> send_those_due();
    std::optional<Ended> receive();
    Ended end(Entries::iterator entry, Result<Response> answer);
    void wait();

    Client client_;
    std::function<bool()> ask_;
    Clock::time_point next_look_{};
    bool is_stopped_ = false;
    void* connections_;
    Entries entries_;
};

}  // namespace torvex::http
