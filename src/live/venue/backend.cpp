#include "live/venue/backend.h"

#include <algorithm>
#include <cstdio>

#include "live/signatures.h"
#include "market/time.h"

namespace torvex {
namespace {

using namespace std::chrono_literals;
using Sense = LiveError::Sense;

// How often a request goes out, with longer and longer pauses.
struct Attempts {
    int left;
    std::chrono::milliseconds pause, longest;

    std::optional<std::chrono::milliseconds> next_pause() {
        if (--left == 0) return std::nullopt;
        return std::exchange(pause, std::min(2 * pause, longest));
    }
};
constexpr Attempts kAttempts{4, 500ms, 2'000ms};
constexpr Attempts kAttemptsOfKey{10, 50ms, 1'000ms};  // until the key is wrong
constexpr std::int64_t kPatience = 15'000;             // after which there is no other attempt, in milliseconds
constexpr std::int64_t kCrowd = 60'000;                // the same where others keep the venue busy
constexpr std::int64_t kGridAge = 3'600'000, kNewGrid = 5'000;
constexpr std::int64_t kSilence = 500;  // after which an interrupted program no longer waits

// Wed, 30 Dec 2026 15:36:00 GMT
std::optional<std::int64_t> http_date(std::string_view text) {
    static constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    int day, year, hour, minute, second;
    char name[4] = "";
    const bool is_read = std::sscanf(std::string(text).c_str(), "%*3c, %2d %3c %4d %2d:%2d:%2d", &day, name,
                                     &year, &hour, &minute, &second) == 6;
    const std::size_t month = months.find(name);
    if (!is_read || month == months.npos) return std::nullopt;
    using namespace std::chrono;
    const sys_days date = std::chrono::year(year) / static_cast<int>(month / 3 + 1) / day;
    return milliseconds(date.time_since_epoch() + hours(hour) + minutes(minute) + seconds(second)).count();
}

}  // namespace

Answer<InstrumentGrid> VenueBackend::grid(const Symbol& symbol) {
    const KnownGrid* known = grids_.find(symbol);
    if (known && !is_outdated(known->read_at)) return known->grid;
    Answer<InstrumentGrid> grid = fetch_grid(symbol);
    if (grid) {
        grids_[symbol] = {*grid, now()};
    } else if (known && grid.error().sense != Sense::refused) {
        return known->grid;
    }
    return grid;
}

// Many orders can be refused at once, for whatever reason.
bool VenueBackend::is_outdated(std::int64_t read_at) const {
    const std::int64_t age = now() - read_at;
    return age >= kGridAge || (age >= kNewGrid && read_at <= doubted_at_);
}

// A venue that answers is let finish: what is asked for on a bar may be needed for an order.
bool VenueBackend::is_given_up() const {
    const bool is_silent = silent_since_ && outside_.now() - *silent_since_ >= kSilence;
    return is_silent && patience_ == 0 && is_interrupted();
}

Answer<Json> VenueBackend::send(http::Request request) {
    if (!can_sign()) {
        return std::unexpected(LiveError{"network error: this machine has no libcrypto.so.3", Sense::refused});
    }
    const std::int64_t sent = outside_.now();
    asked_at_ = now();
    if (!silent_since_) silent_since_ = sent;
    const Result<http::Response> response = outside_.send(std::move(request), [this] { return is_given_up(); });
    if (!response) return std::unexpected(LiveError{response.error().text(), Sense::unclear});
    silent_since_.reset();
    read_clock(*response, sent);
    Answer<Json> answer = read(*response);
    for (const Advice& known : advice()) {
        if (!answer && answer.error().text.contains(known.error))
            answer.error().text += fill(" — {}", known.text);
    }
    return answer;
}

void VenueBackend::read_clock(const http::Response& response, std::int64_t sent) {
    const auto date = http_date(response.header("date").value_or(""));
    const bool is_stored = response.header("age").has_value();  // by a cache on the way, with its old date
    if (!date || is_stored) return;
    // It was written at some moment of the exchange, which may have taken long, and tells whole seconds.
    const std::int64_t least = *date - outside_.now(), most = std::max(*date + 1'000 - sent, least);
    clock_ahead_ = std::clamp(clock_ahead_, least, most);
}

Answer<Json> VenueBackend::read(const http::Response& response) const {
    if (!response.broken.empty()) return decode_error(response.broken, Sense::unclear);
    const int status = response.status;
    const Result<Json> answer = response.body.empty() ? Json() : parse_json(response.body);
    if (response.is_success())
        return answer ? unwrap(status, *answer) : decode_error(answer.error().text(), Sense::unclear);

    // Some say more in the body than by the status.
    if (answer && answer->object()) {
        const Answer<Json> said = unwrap(status, *answer);
        if (!said && said.error().sense != Sense::refused) return said;
    }
    const bool is_refusal = status >= 400 && status < 500 && status != 408;  // which is a time-out
    return http_error(status, response.body,
                      status == 429 ? Sense::too_often
                      : is_refusal  ? Sense::refused
                                    : Sense::unclear);
}

Answer<Json> VenueBackend::ask(const std::function<http::Request()>& sign) {
    Attempts attempts = kAttempts, of_key = kAttemptsOfKey;
    const std::int64_t started = outside_.now();
    for (;;) {
        const std::int64_t clock = clock_ahead_;
        const http::Request request = sign();
        Answer<Json> answer = send(request);
        if (answer) doubts_ += kAttemptsOfKey.left - of_key.left;
        if (answer || is_given_up()) return answer;

        const LiveError& error = answer.error();
        const std::int64_t age = outside_.now() - started;
        // Venues refuse what was signed by a wrong clock, and tell the time as they do.
        const bool had_wrong_time = std::abs(clock_ahead_ - clock) > 1'000;
        std::optional<std::chrono::milliseconds> pause;
        if (error.code == "401" && traits().doubts_good_keys) {
            pause = of_key.next_pause();
        } else if (request.is_sent_once) {
            return answer;
        } else if (error.sense == Sense::too_often) {
            if (age < kCrowd) pause = traits().rest;
        } else if (error.sense == Sense::unclear || had_wrong_time) {
            if (age < kPatience) pause = attempts.next_pause();
        }
        if (!pause) return answer;
        if (!silent_since_) silent_since_ = started;  // nobody has to wait for this who is interrupted
        wait(*pause);
    }
}

std::string path_of(const http::Request& request, const std::string& base_url) {
    return request.url().substr(base_url.size());
}

std::string iso_time(std::int64_t milliseconds) {
    const DateTime at = Timestamp{milliseconds}.to_datetime().value_or(DateTime{});
    char text[40];
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", static_cast<int>(at.date.year()),
                  static_cast<unsigned>(at.date.month()), static_cast<unsigned>(at.date.day()), at.hour,
                  at.minute, at.second, at.millisecond);
    return text;
}

}  // namespace torvex
