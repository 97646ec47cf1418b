#include "http/transfers.h"

#include <algorithm>

#include "http/transfer.h"

namespace torvex::http {
namespace {

constexpr std::chrono::milliseconds kBetweenLooks{100};

}  // namespace

struct Transfers::Entry {
    std::size_t id;
    Clock::time_point due;
    Transfer transfer;

    Entry(std::size_t id, Clock::time_point due, Request request)
        : id(id), due(due), transfer(std::move(request)) {}
};

Transfers::Transfers(Client client, std::function<bool()> should_stop)
    : client_(std::move(client)), ask_(std::move(should_stop)), connections_(client_.borrow()) {}

Transfers::~Transfers() {
    const LibraryCall call;
    entries_.clear();
    if (connections_) client_.give_back(connections_);
}

void Transfers::start(std::size_t id, Request request, Pause pause) {
    entries_.emplace_back(id, Clock::now() + pause, std::move(request));
}

std::optional<Transfers::Ended> Transfers::next() {
    for (; !entries_.empty(); wait()) {
        const bool stops = should_stop();  // may take long, and must not hold up the end of the process
        const LibraryCall call;
        if (!connections_) return end(entries_.begin(), network_error("this machine has no libcurl.so.4"));
        if (stops) return end(entries_.begin(), network_error("stopped"));
        if (auto failed = send_those_due()) return failed;
        if (auto ended = receive()) return ended;
    }
    return std::nullopt;
}

Result<Response> Transfers::get(Request request, Pause pause) {
    start(0, std::move(request), pause);
    return next()->answer;
}

bool Transfers::should_stop() {
    const auto now = Clock::now();
    if (!is_stopped_ && now >= next_look_) {
        is_stopped_ = ask_ && ask_();
        next_look_ = now + kBetweenLooks;
    }
    return is_stopped_;
}

std::optional<Transfers::Ended> Transfers::send_those_due() {
    for (auto entry = entries_.begin(); entry != entries_.end(); ++entry) {
        if (entry->transfer.handle() || entry->due > Clock::now()) continue;
        const Status sent = entry->transfer.send(connections_, client_.settings());
        if (!sent) return end(entry, std::unexpected(sent.error()));
    }
    return std::nullopt;
}

std::optional<Transfers::Ended> Transfers::receive() {
    const Libcurl& curl = *Libcurl::get();
    int count = 0;
    curl.multi_perform(connections_, &count);
    while (const CURLMsg* message = curl.multi_info_read(connections_, &count)) {
        const CURLcode code = message->data.result;
        const auto entry = std::ranges::find(entries_, message->easy_handle,
                                             [](const Entry& entry) { return entry.transfer.handle(); });
        if (code == CURLE_OK && entry->transfer.follow_redirect()) continue;
        return end(entry, entry->transfer.take_answer(code));
    }
    return std::nullopt;
}

Transfers::Ended Transfers::end(Entries::iterator entry, Result<Response> answer) {
    const std::size_t id = entry->id;
    entries_.erase(entry);
    return {id, std::move(answer)};
}

// Until something moves, a pause is over or it is time to look.
void Transfers::wait() {
    auto until = next_look_;
    for (const Entry& entry : entries_) {
        if (!entry.transfer.handle()) until = std::min(until, entry.due);
    }
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Clock::now());
    const int milliseconds = std::max(0, static_cast<int>(left.count()));
    Libcurl::get()->multi_poll(connections_, nullptr, 0, milliseconds, nullptr);
}

}  // namespace torvex::http
