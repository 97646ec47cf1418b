// The three ways in which the engine says that something did not work.
//
//   Refusal            a value: what the caller asked for cannot be done. Returned, never thrown.
//   Stopped            thrown: data or the user's own code made it impossible to go on, where no result can
//                      say so.
//   InvariantFailure   thrown: the engine broke one of its own promises. Never caused by input.
#pragma once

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
    Refusal within(std::string place) && { return std::move(*this).within_part({std::move(place)}); }
    Refusal within_tag(std::string_view tag) && {
        return std::move(*this).within_part({std::string(tag), true});
    }

    bool has_tags() const;

    std::string text() const;             // "!ema > !rsi > period must be positive"
    std::string text_above_tags() const;  // "period must be positive\n  at: !ema > !rsi"

private:
    struct Part {
        std::string text;
        bool is_tag = false;
    };
    Refusal within_part(Part place) && {
        parts_.push_back(std::move(place));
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

struct Stopped : std::runtime_error {
    using std::runtime_error::runtime_error;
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
