// Why a venue has not done what it was asked for.
#pragma once

#include <expected>
#include <string>

#include "base/text.h"
#include "http/message.h"

namespace torvex {

struct LiveError {
    enum class Sense {
        refused,    // the venue has said no, and has done nothing
        unclear,    // it may have done it all the same, or will answer next time
        too_often,  // it has done nothing, and will if it is asked less
    };
    std::string text;  // as users see it
    Sense sense;
    std::string code{};  // the venue's own, or else that of HTTP
};

template <class T>
using Answer = std::expected<T, LiveError>;

inline std::unexpected<LiveError> http_error(int status, std::string_view text, LiveError::Sense sense) {
    return std::unexpected(
        LiveError{fill("http {}: {}", status, http::beginning_of(text)), sense, std::to_string(status)});
}
// For what a venue says within an answer that is a success by its status.
inline std::unexpected<LiveError> refused(std::string_view text) {
    return http_error(200, text, LiveError::Sense::refused);
}
inline std::unexpected<LiveError> decode_error(std::string_view text,
                                               LiveError::Sense sense = LiveError::Sense::refused) {
    return std::unexpected(LiveError{fill("decode error: {}", text), sense});
}

}  // namespace torvex
