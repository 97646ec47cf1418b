// The three ways in which the engine says that something did not work.
//
//   Refusal            a value: what the caller asked for cannot be done. Returned, never thrown.
//   Stopped            thrown: data or the user's own code made it impossible to go on, where no result can
//                      say so.
//   InvariantFailure   thrown: the engine broke one of its own promises. Never caused by input.
#pragma once

#include <cstdint>
#include <expected>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace torvex {

// A refusal carries its reason and the places it came through, and is told only where it leaves the engine.
class Refusal {
public:
    explicit Refusal(std::string reason) { parts_.push_back({std::move(reason)}); }

    // From further out: a place with its own separator ("field `source` > "), or the tag of a document, without
    // its "!".
    Refusal within(std::string place) && { return std::move(*this).with({std::move(place)}); }
    Refusal within_tag(std::string_view tag) && { return std::move(*this).with({std::string(tag), Part::tag}); }

    // What the texts below leave out, because they are stated: the key or the number of the value in which it
    // is, and advice for the author.
    Refusal within_key(std::string_view key) && { return std::move(*this).with({std::string(key), Part::key}); }
    Refusal noting(std::string advice) && { return std::move(*this).with({std::move(advice), Part::note}); }

    bool has_tags() const;

    std::string text() const;             // "!ema > !rsi > period must be positive"
    std::string text_above_tags() const;  // "period must be positive\n  at: !ema > !rsi"

    // The same refusal, in the words of text_above_tags().
    Refusal with_tags_below() const;

    // The keys and the tags from the outside in: long, enter, ema, period.
    std::vector<std::string> path() const;
    std::vector<std::string> notes() const;

private:
    struct Part {
        enum Kind : std::uint8_t { said, tag, key, note };
        std::string text;
        Kind kind = said;
    };
    Refusal with(Part part) && {
        parts_.push_back(std::move(part));
        return std::move(*this);
    }

    std::vector<Part> parts_;  // the reason, then the places, innermost first
};

template <class T>
using Result = std::expected<T, Refusal>;
using Status = Result<void>;

inline std::unexpected<Refusal> refuse(std::string reason) {
    return std::unexpected(Refusal(std::move(reason)));
}

// The same failure, seen from one place further out.
template <class T>
std::unexpected<Refusal> within(std::string place, Result<T>&& failed) {
    return std::unexpected(std::move(failed.error()).within(std::move(place)));
}

template <class T>
std::unexpected<Refusal> within_tag(std::string_view tag, Result<T>&& failed) {
    return std::unexpected(std::move(failed.error()).within_tag(tag));
}

template <class T>
std::unexpected<Refusal> within_key(std::string_view key, Result<T>&& failed) {
    return std::unexpected(std::move(failed.error()).within_key(key));
}

struct Stopped : std::runtime_error {
    explicit Stopped(const std::string& message, std::string note = {})
        : std::runtime_error(message), note(std::move(note)) {}
    std::string note;  // what the message leaves out, because it is stated
};

struct InvariantFailure : std::logic_error {
    using std::logic_error::logic_error;
};

// Stops with an InvariantFailure unless the promise holds.
inline void ensure(bool promise, const char* message) {
    if (!promise) [[unlikely]]
        throw InvariantFailure(message);
}

// The failure of a promised equality, which shows both sides in debug form.
[[noreturn]] void fail_equality(std::string_view message, std::string_view left, std::string_view right);

}  // namespace torvex
